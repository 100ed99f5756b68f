import { strFromU8, strToU8, unzipSync, type Zippable, zipSync } from 'fflate'

/** Writes dotLottie archives, which contain a manifest, Lottie documents and their images. */

/** Returns the name of an animation's document in the archive. `index` distinguishes animations with the same name. */
const animationId = (name: string, index: number): string => {
  const plain = name.replace(/[^\p{L}\p{N}_-]+/gu, '_') || 'animation'
  return index ? `${plain}_${index + 1}` : plain
}

function createArchive(animationIds: readonly string[], files: Zippable): Uint8Array {
  const animations = animationIds.map((id) => ({ id, speed: 1, loop: true }))
  const manifest = { version: '1', generator: 'Mirelo', author: 'Mirelo', animations }
  // a fixed date, so that exporting a design again results in the same file
  return zipSync(
    { 'manifest.json': strToU8(JSON.stringify(manifest)), ...files },
    { mtime: new Date(1980, 0, 2) },
  )
}

// PNG images are already compressed, so compressing them again would only take time
const uncompressedFile = (png: Uint8Array) => [png, { level: 0 }] as const satisfies Zippable[string]

/**
 * Creates an archive from a Lottie document and its images, which are called `image_0.png`, `image_1.png` and so on.
 */
export function createDotLottie(
  name: string,
  lottieJson: Uint8Array,
  pngImages: readonly Uint8Array[],
): Uint8Array {
  const id = animationId(name, 0)
  return createArchive([id], {
    [`animations/${id}.json`]: lottieJson,
    ...Object.fromEntries(pngImages.map((png, i) => [`images/image_${i}.png`, uncompressedFile(png)])),
  })
}

/** Combines several archives, each with one animation, into one. */
export function joinDotLotties(archives: readonly { name: string; bytes: Uint8Array }[]): Uint8Array {
  const ids: string[] = []
  const files: Zippable = {}
  for (const [i, { name, bytes }] of archives.entries()) {
    const first = animationId(name, 0)
    const id = ids.includes(first) ? animationId(name, i) : first
    ids.push(id)
    for (const [path, content] of Object.entries(unzipSync(bytes))) {
      if (path.startsWith('images/')) files[`images/a${i}_${path.slice(7)}`] = uncompressedFile(content)
      else if (path.startsWith('animations/'))
        files[`animations/${id}.json`] = strToU8(
          strFromU8(content).replaceAll('"p":"image_', `"p":"a${i}_image_`),
        )
    }
  }
  return createArchive(ids, files)
}
