import type { FileUi } from './files.ts'

export function defaultFileUi(): FileUi {
  return { currentPageId: null, pages: {}, leftPanelWidth: 240, rightPanelWidth: 240 }
}

/** Replaces the fields that `patch` contains. The states of individual pages are merged. */
export function mergeFileUi(old: FileUi | null, patch: Partial<FileUi>): FileUi {
  const before = old ?? defaultFileUi()
  return { ...before, ...patch, pages: { ...before.pages, ...patch?.pages } } as FileUi
}
