import { flag, oneOf, optional, text } from './args.ts'
import { group, type } from './group.ts'

export interface OpenedTab {
  tabId: string
  existing: boolean
}

const opened = { answers: type<OpenedTab>() }

/** Pages send people on, to other tabs of their window. */
export const navCalls = group('nav', ['editor', 'home'], {
  openFile: {
    takes: {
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
    takes: {
      name: optional(text()),
      /** Else it lies in Drafts. */
      folderId: optional(text()),
      editorType: optional(oneOf('buzz')),
    },
    answers: type<{ fileKey: string; tabId: string }>(),
  },
  openPrototype: {
    from: ['editor'],
    takes: {
      fileKey: text(),
      pageId: text(),
      startNodeId: optional(text()),
      title: optional(text()),
    },
    ...opened,
  },
  /** With a file's key Home shows where it lies. */
  goHome: { from: ['editor'], note: true, takes: { revealFileKey: optional(text()) } },
  openDeveloper: { from: ['home'], note: true },
})
