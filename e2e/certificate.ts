/*
 * Composes an X.509 certificate out of nested DER values, signs it with a fresh P-256 key and
 * returns both as PEM. The helpers built on der fix one tag each, and createCertificate nests
 * their results from the inside out, because a length can be written only once its content is
 * known.
 */
import { generateKeyPairSync, sign, X509Certificate } from 'node:crypto';

/** One value in DER: its tag, its length and its content. */
function der(tag: number, ...parts: (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)));
  const { length } = content;
  // A length below 128 takes one byte, while 200 becomes 81 c8 and 300 becomes 82 01 2c. Content
  // must stay below 65536 bytes.
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const time = (text: string) => der(0x17, text);

const ecdsaWithSha256 = sequence(objectId('2a8648ce3d040302'));
const commonName = objectId('550403');

/** A key and its self-signed certificate, as an https server takes them. Node.js reads certificates, but makes none. */
export function createCertificate(): { key: string; cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const serialNumber = der(0x02, Buffer.from([1]));
  const name = sequence(der(0x31, sequence(commonName, der(0x0c, 'test'))));
  const validity = sequence(time('200101000000Z'), time('491231000000Z'));
  const key = publicKey.export({ type: 'spki', format: 'der' });
  const claims = sequence(serialNumber, ecdsaWithSha256, name, validity, name, key);
  // The leading zero says that the last byte has no unused bits, as a bit string requires. The
  // signature covers the exact bytes of the claims, so the same buffer must go into the
  // certificate.
  const signature = der(0x03, Buffer.from([0]), sign('sha256', claims, privateKey));
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: new X509Certificate(sequence(claims, ecdsaWithSha256, signature)).toString(),
  };
}
