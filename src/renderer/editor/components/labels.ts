import type { ComponentPropType } from '../../../shared/schema/index.ts'
import type { IconName } from '../../design/index.ts'
import type { ComponentAsset } from './component-index.ts'

/** How components and their properties are called in lists. */

const partsOf = (name: string): string[] =>
  name
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)

/** A component's name without the folders that it names: "Icons/Arrow" is "Arrow". */
export const assetLabel = (name: string): string => partsOf(name).at(-1) ?? name

/** The folders a component lies in on its page: the frame around it, then those of its name. */
export const assetPath = ({ frameName, name }: Pick<ComponentAsset, 'frameName' | 'name'>): string[] => [
  ...(frameName ? [frameName] : []),
  ...partsOf(name).slice(0, -1),
]

/** English. */
export const PROPERTY_TYPE_LABEL: Readonly<Record<ComponentPropType, string>> = {
  VARIANT: 'Variant',
  BOOL: 'Boolean',
  INSTANCE_SWAP: 'Instance swap',
  TEXT: 'Text',
  NUMBER: 'Number',
  SLOT: 'Slot',
}
export const PROPERTY_ICON: Readonly<Record<ComponentPropType, IconName>> = {
  VARIANT: '16.variant',
  BOOL: '16.variable.boolean',
  INSTANCE_SWAP: '16.instance',
  TEXT: '16.text',
  NUMBER: '16.number',
  SLOT: '16.slot',
}
