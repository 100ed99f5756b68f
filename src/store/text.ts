/** The sentence with its `{name}` places filled. */
export function t(text: string, vars: Record<string, string | number> = {}): string {
  return text.replace(/\{(\w+)\}/g, (place, name: string) =>
    Object.hasOwn(vars, name) ? String(vars[name]) : place,
  )
}
