/**
 * Returns the id of a variable or collection in the REST API. If it comes from a library, it has the same id in every
 * file.
 */
export function restIdOf(of: { id: string; key?: unknown; libraryKey?: unknown }): string {
  const { id, key, libraryKey } = of
  return libraryKey ? `${key || libraryKey}/${id}` : id
}
