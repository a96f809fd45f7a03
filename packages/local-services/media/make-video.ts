/*
 * Turns a still picture into a short MP4: sharp reads its size, ffmpeg zooms slowly towards the
 * centre, and a composed tune of the same length is the sound.
 */
import sharp from 'sharp';
import { composeTune } from './compose-tune.js';
import { runFfmpeg } from './run-ffmpeg.js';

const framesPerSecond = 24;
const longestSeconds = 10;
const longSide = 640;

/** A slow move into the picture, with a tune. */
export async function makeVideo(picture: Uint8Array, wantedSeconds: number): Promise<Buffer> {
  const seconds = Math.min(longestSeconds, Math.max(1, wantedSeconds));
  const { width, height } = await sharp(picture).metadata();
  // H.264 in yuv420p needs even sides, so half of the scaled side is rounded and then doubled:
  // 1000 by 333 gives 640 by 214.
  const even = (side: number) => Math.max(2, Math.round((side * longSide) / Math.max(width, height) / 2) * 2);
  const move = [
    `zoompan=z='1+0.001*on':x='(iw-iw/zoom)/2':y='(ih-ih/zoom)/2'`,
    `d=${Math.round(seconds * framesPerSecond)}:fps=${framesPerSecond}:s=${even(width)}x${even(height)}`,
  ].join(':');
  const inputs = ['-i', 'picture', '-i', 'tune.wav', '-t', String(seconds)];
  const encoding = ['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
  return runFfmpeg(
    { picture, 'tune.wav': composeTune(picture.length, seconds) },
    [...inputs, '-vf', move, ...encoding, '-movflags', '+faststart'],
    'video.mp4',
  );
}
