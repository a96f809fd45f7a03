import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';

/**
 * A fresh key and a certificate for 127.0.0.1 that signs itself. Node.js can read certificates but not write them, and a key
 * that everybody knows must never be trusted, so one is written here byte by byte for each start.
 */
export function createLocalCertificate(): { key: string; cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' });
  const thisAddress = element(0x87, Buffer.from([127, 0, 0, 1]));
  const thisName = element(0x82, Buffer.from('localhost')); // the package manager asks for it when it goes through a proxy
  const signedWith = sequence(objectId('2a8648ce3d040302')); // ECDSA with SHA-256
  const commonName = sequence(objectId('550403'), element(0x0c, Buffer.from('Ambrel local services')));
  const name = sequence(element(0x31, commonName));
  const truth = element(0x01, Buffer.from([0xff]));
  const certificate = sequence(
    element(0xa0, integer(Buffer.from([2]))), // version 3
    integer(Buffer.from([1, ...randomBytes(8)])),
    signedWith,
    name,
    // Fixed, so that a wrong clock does no harm.
    sequence(element(0x17, Buffer.from('200101000000Z')), element(0x17, Buffer.from('491231235959Z'))),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    element(
      0xa3,
      sequence(
        sequence(objectId('551d13'), truth, octets(sequence(truth))), // may sign certificates: itself
        sequence(objectId('551d11'), octets(sequence(thisAddress, thisName))),
      ),
    ),
  );
  const signature = element(0x03, Buffer.from([0]), sign('sha256', certificate, privateKey));
  const text = sequence(certificate, signedWith, signature)
    .toString('base64')
    .match(/.{1,64}/g)
    ?.join('\n');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${text}\n-----END CERTIFICATE-----\n`,
  };
}

/** Everything in a certificate is a tag, a length and contents. */
function element(tag: number, ...contents: Uint8Array[]): Buffer {
  const content = Buffer.concat(contents);
  const { length } = content;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const sequence = (...contents: Uint8Array[]) => element(0x30, ...contents);
const octets = (content: Uint8Array) => element(0x04, content);
const integer = (bytes: Uint8Array) => element(0x02, bytes);
const objectId = (hex: string) => element(0x06, Buffer.from(hex, 'hex'));
