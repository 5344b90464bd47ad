// Both take lower case, and give nothing for a malformed address.

/** As the URL standard reads it: one to four numbers, each decimal, octal or hexadecimal. */
export function parseIpv4(host: string): number | undefined {
  const leading = host.split(".").map(parseNumber);
  const last = leading.pop() ?? Number.NaN;
  const fits =
    leading.length <= 3 &&
    leading.every((part) => part <= 255) &&
    last < 256 ** (4 - leading.length);
  return fits ? leading.reduce((sum, part, at) => sum + part * 256 ** (3 - at), last) : undefined;
}

function parseNumber(label: string): number {
  if (/^0x[\da-f]*$/.test(label)) return Number.parseInt(label.slice(2) || "0", 16);
  if (/^0[0-7]+$/.test(label)) return Number.parseInt(label, 8);
  return /^\d+$/.test(label) ? Number(label) : Number.NaN;
}

/** The eight groups of 16 bits. */
export function parseIpv6(host: string): readonly number[] | undefined {
  const sides = withHexadecimalEnd(host)
    .split("::")
    .map((side) => (side === "" ? [] : side.split(":")));
  const [left = [], right] = sides;
  const missing = 8 - sides.flat().length;
  if (sides.length > 2 || (right ? missing < 1 : missing !== 0)) return undefined;
  const groups = [...left, ...Array<string>(missing).fill("0"), ...(right ?? [])];
  if (!groups.every((group) => /^[\da-f]{1,4}$/.test(group))) return undefined;
  return groups.map((group) => Number.parseInt(group, 16));
}

/** The last two groups may be written as a dotted quad. */
function withHexadecimalEnd(host: string): string {
  return host.replace(/:\d{1,3}(?:\.\d{1,3}){3}$/, (quad) => {
    const [a = 0, b = 0, c = 0, d = 0] = quad.slice(1).split(".").map(Number);
    if (Math.max(a, b, c, d) > 255) return quad;
    return `:${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
  });
}
