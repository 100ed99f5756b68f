/** The components that were placed last in a file, most recent first. */

export const RECENT_COMPONENTS_MAX = 20
const keyOf = (fileKey: string) => `mirelo.recentComponents.${fileKey}`

export function recentComponents(fileKey: string): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(keyOf(fileKey)) ?? '[]')
    return Array.isArray(stored) ? stored.filter((id): id is string => typeof id === 'string') : []
  } catch {
    return []
  }
}

export function addRecentComponent(fileKey: string, id: string): void {
  const ids = [id, ...recentComponents(fileKey).filter((other) => other !== id)]
  try {
    localStorage.setItem(keyOf(fileKey), JSON.stringify(ids.slice(0, RECENT_COMPONENTS_MAX)))
  } catch {
    // a list that can't be kept starts anew the next time
  }
}
