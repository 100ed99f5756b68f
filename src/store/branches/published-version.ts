const MAX_SEARCHED_VERSIONS = 200

interface PublishedLibrary {
  latestVersion: number
  assetsOf(version: number): Promise<Iterable<{ key: string; version: string }>>
}

/**
 * Returns the latest published version of a library that contains an asset with this content hash, or null. Only the
 * last 200 versions are searched.
 */
export async function findPublishedVersion(
  { latestVersion, assetsOf }: PublishedLibrary,
  assetKey: string,
  versionHash: string,
): Promise<number | null> {
  const first = Math.max(1, latestVersion - MAX_SEARCHED_VERSIONS + 1)
  for (let number = latestVersion; number >= first; number--) {
    // a version that can't be read is skipped
    const assets = await assetsOf(number).catch(() => [])
    for (const { key, version } of assets) if (key === assetKey && version === versionHash) return number
  }
  return null
}
