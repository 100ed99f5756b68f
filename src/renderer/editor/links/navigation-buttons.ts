import type { NodeRecord } from '../../../../engine/index.ts'
import { type LinkTarget, parseLinkTarget } from '../../../shared/links.ts'
import type { EditorController } from '../controller/controller.ts'
import { linkKeysOf, outermostFrameName } from './follow-link.ts'

/**
 * A link of a navigation button. Navigation buttons are ordinary layers that store their links in their plugin data, so
 * copies of a button keep its links.
 */
export interface ButtonLink {
  /** The link as the user pasted it. URLs are stored with their scheme. */
  link: string
  /** The name of the frame that the link leads to. It is shown if the target can't be read. */
  place?: string
}
export interface NavigationButton {
  links: ButtonLink[]
}

export const BUTTON_PLUGIN = 'mirelo'
export const BUTTON_KEY = 'button'

type PluginDataEntry = NonNullable<NodeRecord['pluginData']>[number]
const isButtonEntry = ({ pluginID, key }: PluginDataEntry) => pluginID === BUTTON_PLUGIN && key === BUTTON_KEY

/**
 * Returns a layer's links if it is a navigation button, otherwise null. If the stored data can't be read, the button
 * has no links.
 */
export function readButton(node: Pick<NodeRecord, 'pluginData'> | null): NavigationButton | null {
  const value = node?.pluginData?.find(isButtonEntry)?.value
  if (!value) return null
  try {
    const { links } = JSON.parse(value) as { links?: unknown }
    return { links: Array.isArray(links) ? links.flatMap(parseButtonLink) : [] }
  } catch {
    return { links: [] }
  }
}

function parseButtonLink(value: unknown): ButtonLink[] {
  const { link, place } = (value ?? {}) as Partial<ButtonLink>
  if (typeof link !== 'string') return []
  return [typeof place === 'string' ? { link, place } : { link }]
}

/**
 * Stores the links of a navigation button. If `undoLabel` is null, the change becomes part of the current undo step.
 */
export function writeButton(
  ed: EditorController,
  id: string,
  button: NavigationButton,
  undoLabel: string | null,
): void {
  const others = (ed.engine.readNode(id, { fields: ['pluginData'] })?.pluginData ?? []).filter(
    (entry) => !isButtonEntry(entry),
  )
  const entry = { pluginID: BUTTON_PLUGIN, key: BUTTON_KEY, value: JSON.stringify(button) }
  const fields = { pluginData: [...others, entry] }
  if (undoLabel === null) ed.engine.setProps([id], fields)
  else ed.setProps([id], fields, undoLabel)
}

export function describeButtonLink(
  ed: EditorController,
  { link, place }: ButtonLink,
): { target: LinkTarget | null; label: string } {
  const target = parseLinkTarget(link, linkKeysOf(ed))
  if (!target) return { target, label: link }
  if (target.kind === 'url')
    return {
      target,
      label: target.url.replace(/^(?:https?:\/\/(?:www\.)?|mailto:|tel:)/, '').replace(/\/$/, ''),
    }
  const here = target.fileKey === null ? outermostFrameName(ed, target.nodeId) : null
  return { target, label: here ?? place ?? target.nodeId }
}

export function createButtonLink(ed: EditorController, text: string): ButtonLink | null {
  const target = parseLinkTarget(text, linkKeysOf(ed))
  if (!target) return null
  if (target.kind === 'url') return { link: target.url }
  const place = placeNameInUrl(text) || (target.fileKey === null && outermostFrameName(ed, target.nodeId))
  return place ? { link: text.trim(), place } : { link: text.trim() }
}

function placeNameInUrl(url: string): string | null {
  const value = /[?&]place=([^&#]*)/.exec(url)?.[1]
  try {
    return value ? decodeURIComponent(value) : null
  } catch {
    return null
  }
}
