/*
 * Defines the tools that list, create and organise files and folders, as plain data that the
 * shared tool list spreads in. One of them carries a function as well: for a trash call it builds
 * a question from the raw arguments, with a short text to show and the full id lists beside it.
 */
import { FOLDER_COLORS } from '../../store/browse.ts'
import { filterStrings, joinNonEmpty, type ToolQuestion } from '../questions.ts'
import { type AgentTool, choiceSchema, stringListSchema, textSchema } from './tool.ts'

/**
 * Limits only the names written into the question. With 12 files the text says "12 file(s):"
 * followed by the first 10 keys, while `about` still holds all 12.
 */
const MOST_NAMED = 10

function createTrashConfirmation({ fileKeys, fileKey, folderIds }: Record<string, unknown>): ToolQuestion {
  const counted = (list: readonly string[], kind: string) =>
    list.length > 0 ? `${list.length} ${kind}(s): ${list.slice(0, MOST_NAMED).join(', ')}` : ''
  // A call may give `fileKeys`, `fileKey` or both, so they are merged before counting. The set
  // keeps a file named twice from counting twice: ["a", "b"] with "a" gives 2 files.
  const files = [...new Set([...filterStrings(fileKeys), ...filterStrings([fileKey]).filter(Boolean)])]
  const folders = [...new Set(filterStrings(folderIds))]
  return {
    action: 'move files to the trash',
    target: joinNonEmpty([counted(files, 'file'), counted(folders, 'folder')]) || '(nothing given)',
    about: { files, folders },
  }
}

export const FILE_TOOLS: readonly AgentTool[] = [
  {
    name: 'list_files',
    title: 'List files',
    description: "The owner's files and folders.",
    inputSchema: {
      type: 'object',
      properties: {
        in: {
          ...choiceSchema('recents', 'drafts', 'starred', 'trash', 'folder', 'search'),
          description: 'Default: recents. folder needs folderId, search needs text.',
        },
        folderId: textSchema(),
        text: textSchema(),
      },
    },
    write: false,
    onlyReads: true,
    withoutFile: true,
  },
  {
    name: 'create_file',
    title: 'Create file',
    description: 'Makes a file.',
    inputSchema: {
      type: 'object',
      properties: {
        name: textSchema(),
        folderId: textSchema('Default: Drafts'),
        kind: choiceSchema('design', 'social'),
        open: { type: 'boolean' },
      },
    },
    write: false,
    group: 'app',
    withoutFile: true,
  },
  {
    name: 'file_action',
    title: 'Work on files',
    description:
      'open, rename, duplicate, move, star, unstar, trash, restore or branch (the open one) files; create, rename, star, trash or restore folders.',
    inputSchema: {
      type: 'object',
      properties: {
        action: choiceSchema(
          ...['open', 'rename', 'duplicate', 'move', 'star', 'unstar'],
          ...['create_folder', 'rename_folder', 'trash', 'restore', 'branch'],
        ),
        fileKey: textSchema(),
        fileKeys: stringListSchema('move, trash, restore: several files'),
        folderId: textSchema('move: where to (default: Drafts); star, unstar, rename_folder: which folder'),
        folderIds: stringListSchema('trash, restore'),
        parentId: textSchema('create_folder: default: top level'),
        name: textSchema('rename, branch, create_folder, rename_folder'),
        color: { ...choiceSchema(...FOLDER_COLORS), description: 'create_folder' },
      },
      required: ['action'],
    },
    write: false,
    destroys: true,
    group: 'app',
    // `destroys` marks the whole tool, but only the trash action gets a question; null means there
    // is nothing to ask.
    asks: (args) => (args.action === 'trash' ? createTrashConfirmation(args) : null),
    withoutFile: true,
  },
]
