/** Unpredictable bytes as lower-case hex, two digits each. */
export function randomHex(bytes = 32): string {
  const drawn = crypto.getRandomValues(new Uint8Array(bytes));
  return Array.from(drawn, byte => byte.toString(16).padStart(2, '0')).join('');
}
