const sampleLength = 4096;

/** Knows descriptions of older builds, which took the bytes of a picture for text. */
export function isLikelyBinaryDescription(text = ''): boolean {
  const sample = text.slice(0, sampleLength);
  if (/^RIFF.{4}WEBP/s.test(sample)) return true;
  const suspicious = sample.match(/[\uFFFD\0-\x08\x0B\x0C\x0E-\x1F]/g)?.length ?? 0;
  return suspicious >= Math.max(2, Math.ceil(sample.length * 0.05));
}
