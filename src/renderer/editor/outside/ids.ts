/** What tells a variable or a collection apart for outside programs, in every file that uses its library. */
export function restId(of: { id: string; key?: unknown; libraryKey?: unknown }): string {
  const { id, key, libraryKey } = of
  return libraryKey ? `${key || libraryKey}/${id}` : id
}
