/*
 * Checks that menu options for image models are built from a list of providers, and that their ids
 * can be split back into routes.
 */
import { expect, test } from 'vitest'
import { imageModelOptions, parseOptionId } from './image-routes.ts'

test('lists each model of a provider, or the provider itself if it has no list of models', () => {
  const { options, disabled } = imageModelOptions([
    {
      providerId: 'gemini-images',
      label: 'Gemini API',
      available: false,
      reason: 'Add a key',
      references: true,
      models: [
        { id: 'a', label: 'A', detail: 'Quick' },
        { id: 'b', label: 'B' },
      ],
    },
    { providerId: 'antigravity', label: 'Antigravity', models: [], available: true, references: true },
  ])
  // "Add a key" replaces the detail "Quick" because that provider isn't available. The id
  // "antigravity|" keeps its separator although no model follows.
  expect(options).toEqual([
    { id: 'gemini-images|a', label: 'Gemini API › A', detail: 'Add a key' },
    { id: 'gemini-images|b', label: 'Gemini API › B', detail: 'Add a key' },
    { id: 'antigravity|', label: 'Antigravity' },
  ])
  expect(disabled).toEqual(['gemini-images|a', 'gemini-images|b'])
  // An empty second part gives a route without a model.
  expect(['antigravity|', 'gemini-images|a'].map(parseOptionId)).toEqual([
    { providerId: 'antigravity' },
    { providerId: 'gemini-images', model: 'a' },
  ])
})
