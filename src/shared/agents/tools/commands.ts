/*
 * Describes the tools that make a responsive copy, cut shapes, and find and run the editor's
 * commands. Each entry is data for the agent, with flags for its effects. An agent is meant to
 * search with list_commands first and then pass what it found to run_command, which covers
 * whatever has no tool of its own.
 */
import { booleanSchema, enumSchema, numberSchema, stringSchema, writeId, writeIds } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Lets a call name several layers or just one. Neither is required by the schemas that spread it,
 * unlike the nodeId of create_responsive_variant.
 */
const LAYERS = { nodeIds: writeIds, nodeId: writeId }

/**
 * run_command is marked as destroying as a whole, because its flag can't depend on the command in
 * the arguments; a test in asks.test.ts insists on it.
 */
export const COMMAND_TOOLS: readonly AgentTool[] = [
  {
    name: 'create_responsive_variant',
    title: 'Create responsive version',
    description: 'Copies a design for another screen width and lays the copy out anew, e.g. for phones.',
    inputSchema: {
      type: 'object',
      properties: { nodeId: writeId, width: numberSchema('200–4000. Default: 390.'), name: stringSchema() },
      required: ['nodeId'],
    },
    write: true,
    group: 'layers',
  },
  {
    name: 'list_commands',
    title: 'List commands',
    description: 'The commands that run_command runs. Search by a word: all of them are long.',
    inputSchema: { type: 'object', properties: { query: stringSchema('e.g. component, mask, union') } },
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
        command: stringSchema('An editor command, e.g. object.create-component'),
        engineCommand: stringSchema('Or one of the engine, e.g. BOOLEAN_UNION'),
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
        operation: enumSchema(['DIVIDE', 'TRIM', 'MERGE', 'CROP', 'OUTLINE', 'MINUS_BACK']),
        ...LAYERS,
        precision: numberSchema(),
        removeRedundantPoints: booleanSchema(),
        removeUnpainted: booleanSchema(),
      },
      required: ['operation'],
    },
    write: true,
    group: 'layers',
  },
]
