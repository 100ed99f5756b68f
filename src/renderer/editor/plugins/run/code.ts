const API_VERSIONS = ['1.0.0']
/** An import as a call. Neither a property called so nor a part of a longer name is one. */
const IMPORT_EXPRESSION = /(^|[^.\w$])import\s*\(/
/** Types in comments are written as imports too. What hides behind such a beginning, the machine itself refuses. */
const COMMENT_LINES = /^[ \t]*(\/\/|\/?\*).*/gm

/** Why a plugin's code isn't even started; null when it may be. */
export function codeRefusal(api: string, code: string): string | null {
  if (!API_VERSIONS.includes(api)) return `Unknown plugin api version "${api}"`
  if (!code) return 'Code string cannot be empty'
  const bare = code.replace(COMMENT_LINES, '')
  const found = IMPORT_EXPRESSION.exec(bare)
  if (!found) return null
  const line = bare.slice(0, found.index + found[1].length).split('\n').length
  return `SyntaxError: possible import expression rejected around line ${line}`
}
