/*
 * Defines the tools with which an agent looks at the open file before and after it changes
 * something. They go from coarse to fine: the selection, an outline with ids, then the full
 * properties in the same form that create_nodes and update_nodes accept. Other entries give
 * pictures, variables, connected code and the exact shape of a property.
 */
import { ids, nodeId, numberSchema, stringSchema } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Uses the plain id schemas, not the `writeId` and `writeIds` of the editing tools. get_screenshot
 * takes `nodeId` alone, as it pictures a single layer.
 */
const TARGETS = { nodeIds: ids, nodeId }

/**
 * All entries have `write: false` and `onlyReads: true` and none has a group, so denying groups
 * never removes them. The ranges and defaults, such as a depth of 6 for the outline and 8 for the
 * design, are only stated in the descriptions here; whoever changes them where the tools run has
 * to change these texts too.
 */
export const READ_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_selection',
    title: 'Get selection',
    description: 'The open file, its pages, the current page and the selected layers.',
    inputSchema: { type: 'object', properties: {} },
    write: false,
    onlyReads: true,
  },
  {
    name: 'get_metadata',
    title: 'Get outline',
    description:
      'A compact outline of layers (ids, names, places, sizes). Without ids and selection: the pages and the current page.',
    inputSchema: {
      type: 'object',
      properties: { ...TARGETS, depth: numberSchema('Levels below each layer, 0–20. Default: 6.') },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'get_design_context',
    title: 'Get design',
    description:
      'All properties of layers that differ from the usual, in the form that create_nodes and update_nodes take, with variables, styles, interactions, components and code.',
    inputSchema: {
      type: 'object',
      properties: { ...TARGETS, depth: numberSchema('Levels below each layer, 0–20. Default: 8.') },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'get_screenshot',
    title: 'Get screenshot',
    description: 'A picture of one layer, or of your page. Look at what you made.',
    inputSchema: {
      type: 'object',
      properties: { nodeId, maxSize: numberSchema('Longer side in px, 32–2048. Default: 1024.') },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'get_variable_defs',
    title: 'Get variables',
    description: 'The variables that layers use, or with all: true every variable and style of the file.',
    inputSchema: { type: 'object', properties: { ...TARGETS, all: { type: 'boolean' } } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'get_code_connect_map',
    title: 'Get connected code',
    description: "How the code base writes layers' components, by layer id.",
    inputSchema: {
      type: 'object',
      properties: { ...TARGETS, label: stringSchema('Of the code base, e.g. React') },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'describe_schema',
    title: 'Describe a property or type',
    description:
      'The exact shape of a layer property (fills), a document field (stackSpacing), a type (Paint, Effect) or Reaction / Trigger / Action / Transition / Easing.',
    inputSchema: { type: 'object', properties: { field: stringSchema() }, required: ['field'] },
    write: false,
    onlyReads: true,
  },
]
