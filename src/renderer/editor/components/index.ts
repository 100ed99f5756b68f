/**
 * Functions for reading and editing components, variants, component properties and instances. Panels, menus and agents
 * use them.
 */
export * from '../../../shared/components/asset-lists.ts'
export * from '../../../shared/components/overrides.ts'
export * from '../../../shared/components/properties.ts'
export * from '../../../shared/components/variants.ts'
export * from './actions.ts'
export * from './component-index.ts'
export * from './instance-model.ts'
export * from './properties.ts'
export * from './read-components.ts'
export * from './thumbnails.ts'
