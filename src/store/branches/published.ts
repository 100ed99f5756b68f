const MOST_VERSIONS = 200

interface PublishedLibrary {
  latestVersion: number
  assetsOf(version: number): Promise<Iterable<{ key: string; version: string }>>
}

/** The last of a library's published versions that holds an asset in this state; null beyond the latest 200. */
export async function publishedVersionOf(
  { latestVersion, assetsOf }: PublishedLibrary,
  assetKey: string,
  versionHash: string,
): Promise<number | null> {
  const first = Math.max(1, latestVersion - MOST_VERSIONS + 1)
  for (let number = latestVersion; number >= first; number--) {
    // one that can't be read doesn't hold it
    const assets = await assetsOf(number).catch(() => [])
    for (const { key, version } of assets) if (key === assetKey && version === versionHash) return number
  }
  return null
}
