/*
 * Measures a picture with sharp and reports, as a verdict or in words, whether there is anything
 * on it, without recognising what it shows. Both exported functions rest on the same look, which
 * decodes the data address and turns a failure into a blank result instead of an error. A broken
 * file therefore gets the same "fail" and score 0 as a picture of one plain colour.
 */
import sharp from 'sharp';

/** The answer that checks of generated pictures ask for. */
export interface PictureVerdict {
  verdict: 'pass' | 'fail';
  score: number;
  summary: string;
  checks: { criterion: string; passed: boolean; evidence: string }[];
  issues: string[];
}

/** Below this all pixels look the same. */
const faintestContrast = 2;

/** What can be told without recognising anything: whether there is a picture at all. */
export async function judgePicture(picture: string): Promise<PictureVerdict> {
  const { isBlank, description } = await look(picture);
  const check = { criterion: 'The picture is readable and not blank', passed: !isBlank, evidence: description };
  return {
    verdict: isBlank ? 'fail' : 'pass',
    score: isBlank ? 0 : 1,
    summary: `${description} Simple rules checked it; nobody looked at what it shows.`,
    checks: [check],
    issues: isBlank ? ['The picture is blank'] : [],
  };
}

export async function describePicture(picture: string): Promise<string> {
  const { description } = await look(picture);
  return `${description} I follow simple rules and cannot recognise what it shows.`;
}

async function look(dataAddress: string): Promise<{ isBlank: boolean; description: string }> {
  try {
    const picture = sharp(Buffer.from(dataAddress.split(',')[1] ?? '', 'base64'));
    const [{ width, height }, { channels, dominant }] = await Promise.all([picture.metadata(), picture.stats()]);
    // One lively channel is enough: deviations of 0.5, 0.5 and 6 make a picture that is not blank.
    const isBlank = channels.every(({ stdev }) => stdev < faintestContrast);
    const color = `rgb(${dominant.r}, ${dominant.g}, ${dominant.b})`;
    return {
      isBlank,
      description: `A picture of ${width} × ${height} pixels, ${isBlank ? 'all' : 'mostly'} ${color}.`,
    };
  } catch {
    return { isBlank: true, description: 'The data is no readable picture.' };
  }
}
