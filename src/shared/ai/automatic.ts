/** Who answers when nobody chose; after them any server that has a model. */
const AI_TEXT_DEFAULT_ORDER = [
  'claude-code',
  'codex',
  'antigravity',
  'cursor-agent',
  'ollama',
  'lmstudio',
] as const

/** Null when nobody is there. */
export function firstProvider<P extends { id: string; available: boolean; models: readonly string[] }>(
  providers: readonly P[],
): P | null {
  const ready = providers.filter(({ available }) => available)
  for (const id of AI_TEXT_DEFAULT_ORDER) {
    const known = ready.find((provider) => provider.id === id)
    if (known) return known
  }
  return ready.find(({ models }) => models.length > 0) ?? null
}
