/*
 * Checks which plugins the Dev Mode list shows and in what order, and which code languages are
 * offered, using made-up entries and manifests.
 */
import { expect, test } from 'vitest'
import type { PluginManifest } from '../../../../../shared/plugins/plugin-manifest.ts'
import type { PluginEntry } from '../../../plugins/service.ts'
import { codeLanguagesOfPlugins, listDevModePlugins } from './plugin-list.ts'

const entry = (id: string, disabled: string | null = null): PluginEntry => ({
  ref: { id, name: id, kind: 'plugin', source: { type: 'development', path: id }, editorTypes: ['dev'] },
  disabled,
})
const manifests: Record<string, Partial<PluginManifest>> = {
  Design: { editorType: ['vuzir'] },
  Code: {
    editorType: ['dev'],
    capabilities: ['codegen'],
    codegenLanguages: [
      { label: 'Vue', value: 'vue' },
      { label: 'Svelte', value: 'svelte' },
    ],
  },
}
/**
 * Ant, Bee and Zebra have no manifest, so the editor types of their entries decide, and those
 * include Dev Mode.
 */
const manifestOf = (id: string) => (manifests[id] as PluginManifest | undefined) ?? null

test('lists the plugins for Dev Mode, with the last pinned one first', () => {
  const entries = ['Design', 'Zebra', 'Code', 'Ant', 'Bee'].map((id) => entry(id))
  const names = (pinned: string[]) =>
    listDevModePlugins(entries, pinned, manifestOf).map(({ ref }) => ref.name)
  expect(names([])).toEqual(['Ant', 'Bee', 'Code', 'Zebra'])
  // Zebra has rank 0 and Bee rank 1. Ant and Code share rank 3, the number of pinned ids, and are
  // sorted by name. "Gone" matches no entry and adds nothing.
  expect(names(['Zebra', 'Bee', 'Gone'])).toEqual(['Zebra', 'Bee', 'Ant', 'Code'])
})

test('offers the code languages of plugins that can run', () => {
  const labels = (entries: PluginEntry[]) =>
    codeLanguagesOfPlugins(entries, manifestOf).map(({ label }) => label)
  expect(labels([entry('Ant'), entry('Code')])).toEqual(['Vue', 'Svelte'])
  // Any reason in `disabled` removes the plugin's languages.
  expect(labels([entry('Code', 'Broken')])).toEqual([])
})
