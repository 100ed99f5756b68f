import type { ComponentPropType } from '../../../shared/schema/index.ts'
import type { IconName } from '../../design/index.ts'
import type { ComponentAsset } from './component-index.ts'

/** Names, folders and icons under which lists show components and their properties. */

const splitFolders = (name: string): string[] =>
  name
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)

/** Returns a component's name without the folders in it: "Icons/Arrow" becomes "Arrow". */
export const nameWithoutFolders = (name: string): string => splitFolders(name).at(-1) ?? name

/** Returns the folders in which a component is listed: its top-level frame, followed by the folders in its name. */
export const assetFolders = ({ frameName, name }: Pick<ComponentAsset, 'frameName' | 'name'>): string[] => [
  ...(frameName ? [frameName] : []),
  ...splitFolders(name).slice(0, -1),
]

/** The names of the property types in English. They have to be passed to `t` to be translated. */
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
