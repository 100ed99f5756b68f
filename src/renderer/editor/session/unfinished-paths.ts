import type { EditorController } from '../controller/controller.ts'

/**
 * While the user draws a path in an auto layout frame, the path is positioned freely; it joins the layout when it is
 * finished. This function stores the ids of unfinished paths with the file. If the application crashes, they join the
 * layout when the file is opened again.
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
