import { flag, oneOf, optional, text } from './arguments.ts'
import { defineCallGroup, typed } from './call-group.ts'

export interface OpenedTab {
  tabId: string
  existing: boolean
}

const opened = { result: typed<OpenedTab>() }

/** Calls with which pages open files and other tabs in their window. */
export const navCalls = defineCallGroup('nav', ['editor', 'home'], {
  openFile: {
    args: {
      fileKey: text(),
      title: optional(text()),
      background: optional(flag()),
      pageId: optional(text()),
      nodeId: optional(text()),
      commentId: optional(text()),
      versionId: optional(text()),
    },
    ...opened,
  },
  newFile: {
    args: {
      name: optional(text()),
      /** Folder for the new file. Default: Drafts. */
      folderId: optional(text()),
      editorType: optional(oneOf('buzz')),
    },
    result: typed<{ fileKey: string; tabId: string }>(),
  },
  openPrototype: {
    from: ['editor'],
    args: {
      fileKey: text(),
      pageId: text(),
      startNodeId: optional(text()),
      title: optional(text()),
    },
    ...opened,
  },
  /** Shows Home. With `revealFileKey`, it opens the folder that contains this file. */
  goHome: { from: ['editor'], note: true, args: { revealFileKey: optional(text()) } },
  openDeveloper: { from: ['home'], note: true },
})
