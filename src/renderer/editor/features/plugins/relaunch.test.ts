/*
 * Checks which relaunch buttons a selection of layers gets from one development plugin. Each
 * result becomes `name: message`, so one comparison covers order, name and message.
 */
import { expect, test } from 'vitest'
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { PluginManifest } from '../../../../shared/plugins/plugin-manifest.ts'
import { createTestPluginRef } from '../../plugins/fixture.ts'
import { relaunchButtonsFor } from './relaunch.ts'

const relaunchButtons = [
  { command: 'edit', name: 'Edit chart', multipleSelection: true },
  { command: 'open', name: 'Open source' },
]
const manifest = { id: '123', name: 'Charts', relaunchButtons } as unknown as PluginManifest
const layer = (...commands: string[]) =>
  ({
    guid: '1:2',
    pluginRelaunchData: commands.map((command) => ({
      pluginID: '123',
      command,
      message: 'Sales',
      isDeleted: false,
    })),
  }) as unknown as NodeRecord
/**
 * With a development source, a layer's pluginID may also match the id in the manifest, '123'.
 */
const made = {
  ...createTestPluginRef('by-path', 'Charts'),
  source: { type: 'development', path: '/charts' } as const,
}
const names = (...layers: NodeRecord[]) =>
  relaunchButtonsFor(layers, [{ ref: made, disabled: null }], () => manifest).map(
    ({ name, message }) => `${name}: ${message}`,
  )

test('shows the buttons that plugins have added to a layer, if their manifests still contain them', () => {
  // The order is that of the layer's data, not of the manifest, and the unknown `gone` drops out.
  expect(names(layer('open', 'gone', 'edit'))).toEqual(['Open source: Sales', 'Edit chart: Sales'])
  expect(names()).toEqual([])
})

test('shows a button for several layers only if all have it and it supports that', () => {
  // Both layers have `open`, but its button lacks multipleSelection. `edit` stays, with its
  // message emptied.
  expect(names(layer('open', 'edit'), layer('edit', 'open'))).toEqual(['Edit chart: '])
  expect(names(layer('edit'), layer('open'))).toEqual([])
})
