/*
 * Checks hashing and encryption by comparing results and by round trips, so no expected hash or
 * cipher text is written down.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { decryptText, encryptText, hashPassword } from './encryption';

afterEach(() => vi.unstubAllGlobals());

test('a password has one hash, whether or not the page has the browser’s own functions', async () => {
  const hash = await hashPassword('rain and wind', 'inspector');
  // 64 bytes in Base64 make 22 groups of 4 characters.
  expect(hash).toHaveLength(88);
  expect(await hashPassword('rain and wind', 'Inspector')).not.toBe(hash);
  vi.stubGlobal('isSecureContext', false);
  expect(await hashPassword('rain and wind', 'inspector')).toBe(hash);
});

test('only the right secret and an unchanged text give the document back', async () => {
  const text = JSON.stringify({ name: 'Straßenbäume 🌳', layers: Array(1000).fill('layer') });
  const cipherText = await encryptText(text, 'secret');
  expect(cipherText.length).toBeLessThan(text.length / 10);
  // Each call draws a new salt and nonce.
  expect(await encryptText(text, 'secret')).not.toBe(cipherText);

  expect(await decryptText(cipherText, 'secret')).toBe(text);
  await expect(decryptText(cipherText, 'Secret')).rejects.toThrow();
  // The new ending is still valid Base64, so the text decodes and it is the 16-byte tag at its end
  // that no longer matches.
  await expect(decryptText(`${cipherText.slice(0, -8)}AAAAAAA=`, 'secret')).rejects.toThrow();
});
