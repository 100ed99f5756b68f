import { zipSync } from 'fflate'

/** A Lottie document with its pictures as `image_0.png` and so on. */
export function writeDotLottie(
  document: Uint8Array,
  pictures: readonly Uint8Array[],
  loop: boolean,
): Uint8Array {
  const id = 'animation'
  const manifest = { version: '1', generator: 'Mirelo', animations: [{ id, speed: 1, loop }] }
  return zipSync(
    {
      'manifest.json': new TextEncoder().encode(JSON.stringify(manifest)),
      [`animations/${id}.json`]: document,
      // these are packed already
      ...Object.fromEntries(pictures.map((png, i) => [`images/image_${i}.png`, [png, { level: 0 }]])),
    },
    // the same design makes the same file
    { mtime: new Date(1980, 0, 2) },
  )
}
