import type { FileUi } from './files.ts'

export function defaultFileUi(): FileUi {
  return { currentPageId: null, pages: {}, leftPanelWidth: 240, rightPanelWidth: 240 }
}

/**
 * Returns the state of a file's interface with the fields of `patch` replaced. Pages that `patch` doesn't contain keep
 * their state.
 */
export function mergeFileUi(old: FileUi | null, patch: Partial<FileUi>): FileUi {
  const before = old ?? defaultFileUi()
  return { ...before, ...patch, pages: { ...before.pages, ...patch?.pages } } as FileUi
}
