import { gcm } from '@noble/ciphers/aes.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { pbkdf2Async } from '@noble/hashes/pbkdf2.js';
import { sha256, sha512 } from '@noble/hashes/sha2.js';
import { concatBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import * as native from '@noble/hashes/webcrypto.js';

const hashOptions = { c: 210_000, dkLen: 64 };
const saltLength = 16;
const nonceLength = 12;

/** A slow hash of a password, salted with its user's name, so that equal sign-ins give equal texts. */
export async function hashPassword(password: string, username: string): Promise<string> {
  // The browser's own functions are six times as fast, but only secure pages have them.
  const hash = isSecureContext
    ? native.pbkdf2(native.sha512, password, username, hashOptions)
    : pbkdf2Async(sha512, password, username, hashOptions);
  return toBase64(await hash);
}

/** Compresses and encrypts a text under a strong secret: a stored password hash, not a password. */
export async function encryptText(text: string, secret: string): Promise<string> {
  const salt = randomBytes(saltLength);
  const nonce = randomBytes(nonceLength);
  const compressed = await transform(utf8ToBytes(text), new CompressionStream('gzip'));
  return toBase64(concatBytes(salt, nonce, gcm(deriveKey(secret, salt), nonce).encrypt(compressed)));
}

/** Fails when the secret is another one or the text has been changed. */
export async function decryptText(cipherText: string, secret: string): Promise<string> {
  const bytes = fromBase64(cipherText);
  const salt = bytes.subarray(0, saltLength);
  const nonce = bytes.subarray(saltLength, saltLength + nonceLength);
  const compressed = gcm(deriveKey(secret, salt), nonce).decrypt(bytes.subarray(saltLength + nonceLength));
  return new TextDecoder().decode(await transform(compressed, new DecompressionStream('gzip')));
}

const deriveKey = (secret: string, salt: Uint8Array): Uint8Array =>
  hkdf(sha256, utf8ToBytes(secret), salt, undefined, 32);

async function transform(
  bytes: Uint8Array<ArrayBuffer>,
  stream: CompressionStream | DecompressionStream,
): Promise<Uint8Array<ArrayBuffer>> {
  const output = new Blob([bytes]).stream().pipeThrough(stream);
  return new Uint8Array(await new Response(output).arrayBuffer());
}

const toBase64 = (bytes: Uint8Array): string =>
  btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
const fromBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
