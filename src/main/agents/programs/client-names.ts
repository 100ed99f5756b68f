const MOST = 80

const NAMES: readonly (readonly [RegExp, string])[] = [
  [/claude[- ]?code|^claude$/i, 'Claude Code'],
  [/claude/i, 'Claude'],
  [/cursor/i, 'Cursor'],
  [/antigravity/i, 'Antigravity'],
  [/visual studio code|vscode|^code$/i, 'VS Code'],
  [/gemini/i, 'Gemini CLI'],
  [/codex/i, 'Codex'],
  [/windsurf/i, 'Windsurf'],
  [/quorix/i, 'Agents'],
]

/** Returns the common name of an agent, for the technical name that it sends when it connects. */
export function displayNameOfClient(name: unknown): string {
  const given = (typeof name === 'string' ? name : '').trim().slice(0, MOST)
  return NAMES.find(([pattern]) => pattern.test(given))?.[1] ?? (given || 'MCP client')
}
