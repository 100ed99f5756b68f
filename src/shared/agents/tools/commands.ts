import { bool, en, num, str, writeId, writeIds } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

const LAYERS = { nodeIds: writeIds, nodeId: writeId }

export const COMMAND_TOOLS: readonly AgentTool[] = [
  {
    name: 'create_responsive_variant',
    title: 'Create responsive version',
    description: 'Copies a design for another screen width and lays the copy out anew, e.g. for phones.',
    inputSchema: {
      type: 'object',
      properties: { nodeId: writeId, width: num('200–4000. Default: 390.'), name: str() },
      required: ['nodeId'],
    },
    write: true,
    group: 'layers',
  },
  {
    name: 'list_commands',
    title: 'List commands',
    description: 'The commands that run_command runs. Search by a word: all of them are long.',
    inputSchema: { type: 'object', properties: { query: str('e.g. component, mask, union') } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'run_command',
    title: 'Run command',
    description:
      'Runs a command on layers: components, variants, instances, masks, boolean groups, flattening, order, alignment and all else in the menus.',
    inputSchema: {
      type: 'object',
      properties: {
        command: str('An editor command, e.g. object.create-component'),
        engineCommand: str('Or one of the engine, e.g. BOOLEAN_UNION'),
        args: { type: 'object', description: "The engine command's arguments" },
        ...LAYERS,
      },
    },
    write: true,
    destroys: true,
    group: 'layers',
  },
  {
    name: 'pathfinder',
    title: 'Pathfinder',
    description: 'Cuts shapes along each other.',
    inputSchema: {
      type: 'object',
      properties: {
        operation: en(['DIVIDE', 'TRIM', 'MERGE', 'CROP', 'OUTLINE', 'MINUS_BACK']),
        ...LAYERS,
        precision: num(),
        removeRedundantPoints: bool(),
        removeUnpainted: bool(),
      },
      required: ['operation'],
    },
    write: true,
    group: 'layers',
  },
]
