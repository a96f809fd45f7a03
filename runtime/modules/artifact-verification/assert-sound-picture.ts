/** Reads every pixel. Fails, with the reason, for what is damaged or only called a picture. */
export async function assertSoundPicture(path: string, name: string): Promise<void> {
  const { default: sharp } = await import('sharp');
  try {
    const picture = sharp(path, { failOn: 'error', limitInputPixels: false, sequentialRead: true });
    await picture.resize(8, 8, { fit: 'fill', kernel: 'linear', fastShrinkOnLoad: false }).raw().toBuffer();
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message.replace(path, name) : String(cause);
    throw new Error(`${name} is not a sound picture: ${reason}`, { cause });
  }
}
