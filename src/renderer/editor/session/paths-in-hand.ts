import type { EditorController } from '../controller/controller.ts'

/**
 * A path lies above its row while the pen draws it. Which ones do is kept beside the file: when the application ends
 * without a word, they come into the row once the file is opened again.
 */
export function trackPathsInHand({ engine, source }: EditorController): () => void {
  const left = source.uiState?.pathsInHand
  if (Array.isArray(left)) engine.letFlow(left.filter((id) => typeof id === 'string'))
  let kept = Array.isArray(left) ? left.join() : ''
  const keep = (paths: readonly string[]) => {
    if (paths.join() === kept) return
    kept = paths.join()
    source.setUiState?.({ pathsInHand: paths.length > 0 ? paths : null }, { now: true })
  }
  keep([])
  return engine.on('VECTOR_EDIT', ({ aboveFlow }) => keep(Array.isArray(aboveFlow) ? aboveFlow : []))
}
