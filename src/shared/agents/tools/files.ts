import { FOLDER_COLORS } from '../../store/browse.ts'
import { joined, type ToolQuestion, textsOf } from '../questions.ts'
import { type AgentTool, choice, text, texts } from './tool.ts'

const MOST_NAMED = 10

function askAboutTrashing({ fileKeys, fileKey, folderIds }: Record<string, unknown>): ToolQuestion {
  const counted = (list: readonly string[], kind: string) =>
    list.length > 0 ? `${list.length} ${kind}(s): ${list.slice(0, MOST_NAMED).join(', ')}` : ''
  const files = [...new Set([...textsOf(fileKeys), ...textsOf([fileKey]).filter(Boolean)])]
  const folders = [...new Set(textsOf(folderIds))]
  return {
    action: 'move files to the trash',
    target: joined([counted(files, 'file'), counted(folders, 'folder')]) || '(nothing given)',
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
          ...choice('recents', 'drafts', 'starred', 'trash', 'folder', 'search'),
          description: 'Default: recents. folder needs folderId, search needs text.',
        },
        folderId: text(),
        text: text(),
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
        name: text(),
        folderId: text('Default: Drafts'),
        kind: choice('design', 'social'),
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
        action: choice(
          ...['open', 'rename', 'duplicate', 'move', 'star', 'unstar'],
          ...['create_folder', 'rename_folder', 'trash', 'restore', 'branch'],
        ),
        fileKey: text(),
        fileKeys: texts('move, trash, restore: several files'),
        folderId: text('move: where to (default: Drafts); star, unstar, rename_folder: which folder'),
        folderIds: texts('trash, restore'),
        parentId: text('create_folder: default: top level'),
        name: text('rename, branch, create_folder, rename_folder'),
        color: { ...choice(...FOLDER_COLORS), description: 'create_folder' },
      },
      required: ['action'],
    },
    write: false,
    destroys: true,
    group: 'app',
    asks: (args) => (args.action === 'trash' ? askAboutTrashing(args) : null),
    withoutFile: true,
  },
]
