import type { EditorController } from '../controller/controller.ts'

/**
 * Stores the ids of unfinished paths with the file. While the user draws a path in an auto layout frame, the path is
 * positioned freely, and only joins the layout when it is finished. If the application crashes before that, the path
 * joins the layout when the file is opened again.
 */
export function persistUnfinishedPaths({ engine, source }: EditorController): () => void {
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
