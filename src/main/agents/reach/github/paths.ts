const MOST_PATH = 1000

/** Normalises a path inside a repository; "" is its root. Returns null for paths that could lead out of it. */
export function normalizeRepoPath(rawPath: unknown): string | null {
  if (rawPath === undefined || rawPath === null) return ''
  if (typeof rawPath !== 'string' || rawPath.length > MOST_PATH) return null
  const path = rawPath
    .trim()
    .replace(/^\.\/+/, '')
    .replace(/\/+$/, '')
  if (path.startsWith('/') || /[\\\0]/.test(path) || path.split('/').some((name) => /^\.\.?$/.test(name)))
    return null
  return path
}

export const encodePath = (path: string): string => path.split('/').map(encodeURIComponent).join('/')

/**
 * Returns the name of a branch, tag or commit if it is valid. Otherwise returns null, which means the default branch.
 */
export const cleanRef = (given: unknown): string | null =>
  typeof given === 'string' && /^[\w./-]{1,200}$/.test(given) && !given.includes('..') ? given : null
