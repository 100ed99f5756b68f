const API_VERSIONS = ['1.0.0']
/** Matches a dynamic `import(...)`, but not `x.import(...)` or `reimport(...)`. */
const IMPORT_EXPRESSION = /(^|[^.\w$])import\s*\(/
/**
 * Matches comment lines, which are removed before the check because types in comments can contain `import(...)`. It is
 * no risk if this also removes code that looks like a comment: the virtual machine doesn't support imports anyway.
 */
const COMMENT_LINES = /^[ \t]*(\/\/|\/?\*).*/gm

/** Returns the reason why a plugin's code can't be started, or null if it can. */
export function findCodeError(apiVersion: string, code: string): string | null {
  if (!API_VERSIONS.includes(apiVersion)) return `Unknown plugin api version "${apiVersion}"`
  if (!code) return 'Code string cannot be empty'
  const bare = code.replace(COMMENT_LINES, '')
  const found = IMPORT_EXPRESSION.exec(bare)
  if (!found) return null
  const line = bare.slice(0, found.index + found[1].length).split('\n').length
  return `SyntaxError: possible import expression rejected around line ${line}`
}
