/*
 * Defines the tools that make, change, move and delete layers, and two that set the current page
 * and the selection. Each entry is only a declaration: the schema and description tell an agent
 * how to call the tool, and the flags beside them tell the application how to treat it. The
 * argument schemas come from the shared schema module, so a change there reaches these tools too.
 */
import {
  AUTO_LAYOUT_PROPERTIES,
  imageArg,
  nodeSpec,
  numberSchema,
  selectPropertySchemas,
  stringSchema,
  writeId,
  writeIds,
} from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Only for tools where the parent may be left out and the page then stands in. duplicate_nodes and
 * reparent_nodes word their own parentId, because the first defaults to a place beside the layers
 * and the second requires a parent.
 */
const PARENT = stringSchema('Default: your page.')
/**
 * Spread into place_image and duplicate_nodes, so a key added here becomes an argument of both.
 * Neither coordinate is required by those tools.
 */
const PLACE = { x: numberSchema(), y: numberSchema() }

/**
 * The eight tools with `write: true` share the group "layers", so denying that group takes them
 * away together. set_current_page and set_selection have no group and stay available. Some rules
 * live only in the descriptions: update_nodes lists just nodeId in its item schema and says in
 * words that the properties of create_nodes may stand beside it, as in {nodeId, name, x}.
 * set_properties requires only `properties`, since the layers can come as `nodeIds` or as
 * `nodeId`.
 */
export const LAYER_TOOLS: readonly AgentTool[] = [
  {
    name: 'create_nodes',
    title: 'Create layers',
    description:
      'Makes layers with all that lies in them, in one call: whole screens as nested frames with layoutMode, padding and itemSpacing. A new frame is white and cuts what reaches over its edges, shadows too: give fills [] and clipsContent false to those that only lay out. The answer says what was not applied, and why.',
    inputSchema: {
      type: 'object',
      properties: { parentId: PARENT, nodes: { type: 'array', items: nodeSpec, minItems: 1 } },
      required: ['nodes'],
    },
    write: true,
    file: { type: 'image', in: 'image' },
    group: 'layers',
  },
  {
    name: 'update_nodes',
    title: 'Edit layers',
    description: 'Changes properties of layers; it takes those of create_nodes.',
    inputSchema: {
      type: 'object',
      properties: {
        updates: {
          type: 'array',
          minItems: 1,
          items: {
            type: 'object',
            required: ['nodeId'],
            properties: { nodeId: stringSchema() },
            description: 'nodeId and any property that create_nodes takes for a layer, but children and svg',
          },
        },
      },
      required: ['updates'],
    },
    write: true,
    file: { type: 'image', in: 'image' },
    group: 'layers',
  },
  {
    name: 'place_image',
    title: 'Place image',
    description: 'Fills a layer with a picture (nodeId), or puts it on the canvas.',
    inputSchema: {
      type: 'object',
      properties: {
        ...imageArg.properties,
        nodeId: stringSchema('The layer to fill'),
        parentId: PARENT,
        ...PLACE,
        width: numberSchema(),
        height: numberSchema(),
      },
    },
    write: true,
    file: { type: 'image' },
    group: 'layers',
  },
  {
    name: 'delete_nodes',
    title: 'Delete layers',
    description: 'Deletes layers with all that lies in them.',
    inputSchema: { type: 'object', properties: { nodeIds: writeIds }, required: ['nodeIds'] },
    write: true,
    destroys: true,
    group: 'layers',
  },
  {
    name: 'duplicate_nodes',
    title: 'Duplicate layers',
    description: 'Copies layers. An id listed three times gives three copies.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeIds: writeIds,
        parentId: stringSchema('Where the copies go. Default: beside the layers.'),
        index: numberSchema(),
        ...PLACE,
      },
      required: ['nodeIds'],
    },
    write: true,
    group: 'layers',
  },
  {
    name: 'reparent_nodes',
    title: 'Move layers into a parent',
    description:
      'Moves layers into another parent, or to another place in theirs. They stay where they are on the page.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeIds: writeIds,
        parentId: stringSchema(),
        index: numberSchema('0 is the back. Default: the front.'),
      },
      required: ['nodeIds', 'parentId'],
    },
    write: true,
    group: 'layers',
  },
  {
    name: 'set_auto_layout',
    title: 'Set auto layout',
    description: "Lays out a frame's layers in a row, a column or a grid. The frame keeps its size.",
    inputSchema: {
      type: 'object',
      properties: { nodeId: writeId, ...selectPropertySchemas(AUTO_LAYOUT_PROPERTIES) },
      required: ['nodeId'],
    },
    write: true,
    group: 'layers',
  },
  {
    name: 'set_properties',
    title: 'Set document fields',
    description:
      'Writes fields of the document by their own names (describe_schema), where update_nodes has no property.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeIds: writeIds,
        nodeId: writeId,
        properties: {
          type: 'object',
          description: 'e.g. {stackSpacing: 8, prototypeInteractions: [Reaction]}',
        },
      },
      required: ['properties'],
    },
    write: true,
    group: 'layers',
  },
  {
    name: 'set_current_page',
    title: 'Choose page',
    description: "The page on which you work from now on. The user's view stays.",
    inputSchema: { type: 'object', properties: { pageId: stringSchema('Id or name') }, required: ['pageId'] },
    write: false,
  },
  {
    name: 'set_selection',
    title: 'Select layers',
    description: 'Selects layers for the user and shows them.',
    inputSchema: { type: 'object', properties: { nodeIds: writeIds }, required: ['nodeIds'] },
    write: false,
  },
]
