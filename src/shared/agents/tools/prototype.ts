/*
 * Defines the tools for prototypes: one reads the flows, interactions and settings of a page, the
 * others change them. An agent finds an interaction by its layer and then by its index or id.
 * Triggers and actions are described by examples, and describe_schema serves as the place to look
 * up their full shape.
 */
import { numberSchema, stringSchema, writeId, writeIds } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * The schema says only that this is an object. Its fields stand in the description, which is the
 * part that a model reads to learn them, so keep the example valid when the accepted form changes.
 */
const TRIGGER = { type: 'object', description: '{type: "ON_CLICK"}; describe_schema Trigger has all' }
/**
 * A list, because one trigger may lead to several actions. As with the trigger, the items are open
 * objects, and the names given here are examples and not the full set.
 */
const ACTIONS = {
  type: 'array',
  items: { type: 'object' },
  description:
    'e.g. [{type: "NAVIGATE", destinationId, transition: {type: "SMART_ANIMATE", duration: 0.3}}], OPEN_OVERLAY, BACK, SET_VARIABLE_MODE; describe_schema Action has all',
}
/**
 * Two ways to pick one interaction of a layer, by position or by id. Both are optional in the
 * schema, and remove_interaction also offers `all` for cases where no single one is meant.
 */
const WHICH = { index: numberSchema('Among the layer’s interactions'), interactionId: stringSchema() }
/**
 * Accepts a name as well as an id, and may be left out in both tools that use it.
 */
const PAGE = stringSchema('Id or name. Default: your page.')

/**
 * Only get_prototype has no group, so a member who is denied "prototype" can still read a page's
 * flows but not change them. add_interaction requires both trigger and actions, while
 * update_interaction requires just the layer, so that either part can be changed alone.
 * backgroundColor allows null beside a string, which makes an explicit null a different call from
 * leaving the colour out.
 */
export const PROTOTYPE_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_prototype',
    title: 'Get prototype',
    description: "A page's flows, interactions, device and scroll and overlay settings.",
    inputSchema: { type: 'object', properties: { pageId: PAGE } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'add_interaction',
    title: 'Add interaction',
    description: 'Makes layers react: a click leads to another screen, opens an overlay, goes back.',
    inputSchema: {
      type: 'object',
      properties: { nodeIds: writeIds, nodeId: writeId, trigger: TRIGGER, actions: ACTIONS },
      required: ['trigger', 'actions'],
    },
    write: true,
    group: 'prototype',
  },
  {
    name: 'update_interaction',
    title: 'Edit interaction',
    description: 'Changes the trigger or the actions of one interaction.',
    inputSchema: {
      type: 'object',
      properties: { nodeId: writeId, ...WHICH, trigger: TRIGGER, actions: ACTIONS },
      required: ['nodeId'],
    },
    write: true,
    group: 'prototype',
  },
  {
    name: 'remove_interaction',
    title: 'Remove interaction',
    description: 'Removes one interaction of a layer, or with all: true every one of layers.',
    inputSchema: {
      type: 'object',
      properties: { nodeIds: writeIds, nodeId: writeId, ...WHICH, all: { type: 'boolean' } },
    },
    write: true,
    destroys: true,
    group: 'prototype',
  },
  {
    name: 'set_flow_starting_point',
    title: 'Set flow',
    description: 'Starts a flow of the prototype at a screen, or renames it.',
    inputSchema: {
      type: 'object',
      properties: { nodeId: writeId, name: stringSchema(), description: stringSchema() },
      required: ['nodeId'],
    },
    write: true,
    group: 'prototype',
  },
  {
    name: 'remove_flow_starting_point',
    title: 'Remove flow',
    description: 'Ends the flow that starts at a screen.',
    inputSchema: { type: 'object', properties: { nodeId: writeId }, required: ['nodeId'] },
    write: true,
    destroys: true,
    group: 'prototype',
  },
  {
    name: 'set_prototype_settings',
    title: 'Set prototype settings',
    description: "The page's device and background, and how layers scroll and overlays stand.",
    inputSchema: {
      type: 'object',
      properties: {
        pageId: PAGE,
        device: { description: 'null, "PRESENTATION", "IPHONE_16" … or {size: {x, y}, rotation}' },
        backgroundColor: { type: ['string', 'null'] },
        nodes: {
          type: 'array',
          items: { type: 'object' },
          description:
            '[{nodeId, overflowDirection: VERTICAL, scrollBehavior: FIXED, overlayPositionType …}]',
        },
      },
    },
    write: true,
    group: 'prototype',
  },
]
