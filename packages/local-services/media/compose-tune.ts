const sampleRate = 22_050;
const noteSeconds = 0.25;
/** Semitones of a scale in which every note fits every other. */
const scale = [0, 2, 4, 7, 9, 12, 14, 16];

/** A small melody as a WAV file. The seed decides the notes: the same one always gives the same bytes. */
export function composeTune(seed: number, seconds: number): Buffer {
  const samples = Math.round(seconds * sampleRate);
  const sound = Buffer.alloc(samples * 2);
  for (let sample = 0; sample < samples; sample += 1) {
    const time = sample / sampleRate;
    const note = Math.floor(time / noteSeconds);
    const pitch = 220 * 2 ** ((scale[(note * (seed + 3) + (note >> 2) * seed) % scale.length] as number) / 12);
    const age = (time % noteSeconds) / noteSeconds;
    const bass = Math.sin((time * pitch * Math.PI) / 2) * 0.3;
    const value = (Math.sin(time * pitch * 2 * Math.PI) * (1 - age) + bass) * 0.4;
    sound.writeInt16LE(Math.round(value * 0x7fff * Math.min(1, age * 20)), sample * 2);
  }
  return Buffer.concat([header(sound.length), sound]);
}

function header(bytes: number): Buffer {
  const head = Buffer.alloc(44);
  head.write('RIFF', 0);
  head.writeUInt32LE(36 + bytes, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16); // length of the format that follows
  head.writeUInt16LE(1, 20); // plain samples
  head.writeUInt16LE(1, 22); // one channel
  head.writeUInt32LE(sampleRate, 24);
  head.writeUInt32LE(sampleRate * 2, 28);
  head.writeUInt16LE(2, 32); // bytes for each moment
  head.writeUInt16LE(16, 34); // bits for each sample
  head.write('data', 36);
  head.writeUInt32LE(bytes, 40);
  return head;
}
