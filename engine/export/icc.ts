/** Creates an ICC colour profile for sRGB or Display P3, to embed in files. It is smaller than 1 KB. */
export function createIccProfile(isDisplayP3: boolean): Uint8Array {
  // Rows are red, green and blue as XYZ values. Each column must add up to about the white point
  // in `wtpt`, otherwise white would get a tint.
  const primaries = isDisplayP3
    ? [
        [0.51512, 0.2412, -0.00105],
        [0.29198, 0.69225, 0.04189],
        [0.1571, 0.06657, 0.78407],
      ]
    : [
        [0.43607, 0.22249, 0.01392],
        [0.38515, 0.71687, 0.09708],
        [0.14307, 0.06061, 0.7141],
      ]
  // Signed, with 16 bits for the fraction: 1 becomes 65536, and -0.00105 becomes -69, written as
  // ff ff ff bb.
  const fixed = (v: number) => u32(Math.round(v * 65536) >>> 0)
  const xyz = (v: readonly number[]) => [...ascii('XYZ '), ...u32(0), ...v.flatMap(fixed)]
  // The 28 is where the letters begin, counted from the start of this block. The seven fields
  // before them take 4 bytes each.
  const text = (words: string) => [
    ...ascii('mluc'),
    ...u32(0),
    ...u32(1),
    ...u32(12),
    ...ascii('enUS'),
    ...u32(words.length * 2),
    ...u32(28),
    ...[...words].flatMap((c) => [0, c.charCodeAt(0)]),
  ]
  const curve = [
    ...ascii('para'),
    ...u32(0),
    ...[0, 3, 0, 0],
    ...[2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045].flatMap(fixed),
  ]
  const tags: [string, number[]][] = [
    ['desc', text(isDisplayP3 ? 'Display P3' : 'sRGB')],
    ['cprt', text('Public domain')],
    ['wtpt', xyz([0.9642, 1, 0.8249])],
    ['rXYZ', xyz(primaries[0])],
    ['gXYZ', xyz(primaries[1])],
    ['bXYZ', xyz(primaries[2])],
    ['rTRC', curve],
    ['gTRC', curve],
    ['bTRC', curve],
  ]
  const data: number[] = []
  const table: number[] = [...u32(tags.length)]
  const start = 128 + 4 + tags.length * 12
  const places = new Map<number[], number>()
  for (const [name, body] of tags) {
    let at = places.get(body)
    // Bodies are compared by identity, so the three curve tags point to one copy. Padding keeps
    // each offset a multiple of 4, but the table holds the unpadded length: 'Public domain' takes
    // 54 bytes and fills 56.
    if (at === undefined) {
      at = start + data.length
      places.set(body, at)
      data.push(...body)
      while (data.length % 4) data.push(0)
    }
    table.push(...ascii(name), ...u32(at), ...u32(body.length))
  }
  // These fields must come to exactly 128 bytes, because `start` counts on that for every offset
  // in the table.
  const header = [
    ...u32(start + data.length),
    ...u32(0),
    ...[4, 0x30, 0, 0],
    ...ascii('mntrRGB XYZ '),
    ...[7, 0xe9, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0],
    ...ascii('acsp'),
    ...new Array(28).fill(0),
    ...[0.9642, 1, 0.8249].flatMap(fixed),
    ...new Array(48).fill(0),
  ]
  return Uint8Array.from([...header, ...table, ...data])
}

const ascii = (text: string): number[] => [...text].map((c) => c.charCodeAt(0))
const u32 = (v: number): number[] => [(v >>> 24) & 255, (v >>> 16) & 255, (v >>> 8) & 255, v & 255]
