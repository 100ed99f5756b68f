import type { FileUi } from './files.ts'

export function defaultUi(): FileUi {
  return { currentPageId: null, pages: {}, leftPanelWidth: 240, rightPanelWidth: 240 }
}

/** Replaces the fields that `patch` contains. The states of individual pages are merged. */
export function mergeUi(old: FileUi | null, patch: Partial<FileUi>): FileUi {
  const before = old ?? defaultUi()
  return { ...before, ...patch, pages: { ...before.pages, ...patch?.pages } } as FileUi
}
