/*
 * Checks the code that is generated for layers of the components sample, from the choice of a
 * mapping to the finished text. Helpers build mappings with default values and pass them in
 * through a stubbed `mappings` function, so only the engine's document is read. Published
 * templates run against a fake sandbox that fails, returns an error or returns sections, depending
 * on the template it receives.
 */
import { expect, test, vi } from 'vitest'
import { testEngine } from '../../../../engine/fixture.ts'
import type { CodeConnectMapping } from '../../../shared/dev/connect/mapping.ts'
import type { CreateSandbox } from '../../../shared/dev/connect/run-template.ts'
import { COMPONENTS_DOCUMENT } from '../samples/components.ts'
import { createCodeConnectSnippets } from './code-connect.ts'

const mapping = (
  nodeId: string,
  label: string,
  more: Partial<CodeConnectMapping> = {},
): CodeConnectMapping => ({
  fileKey: 'f',
  nodeId,
  label,
  language: 'tsx',
  source: null,
  component: null,
  imports: [],
  nestable: true,
  instructions: '',
  origin: 'ui',
  template: null,
  updatedBy: '',
  updatedAt: 0,
  ...more,
})
/**
 * The tests share this engine, so a property that one test sets stays set for the tests after it.
 */
const engine = testEngine(COMPONENTS_DOCUMENT)
const snippets = (id: string, mappings: CodeConnectMapping[], createSandbox?: CreateSandbox) =>
  createCodeConnectSnippets(engine, id, {
    fileKey: 'f',
    mappings: async () => mappings,
    ...(createSandbox && { templates: { createSandbox, runtime: '' } }),
  })
const codes = async (...args: Parameters<typeof snippets>) =>
  (await snippets(...args)).map(({ code }) => code)

test('generates code with the instance’s own property values', async () => {
  const button = [
    mapping('2:1', 'React', { component: 'Button', source: './Button' }),
    mapping('2:1', 'SwiftUI', { language: 'swift' }),
  ]
  expect(await codes('3:2', button)).toEqual([
    'import { Button } from "./Button"\n\n<Button label="Save changes" icon={false} />',
    'Button(label: "Save changes", icon: false)',
  ])
})

test('prefers a variant’s own mapping to that of its component set', async () => {
  const chips = [
    mapping('2:10', 'React', { component: 'AnyChip' }),
    mapping('2:10', 'Vue', { language: 'vue' }),
    mapping('2:12', 'React', { component: 'LargeChip' }),
  ]
  // The instance uses variant 2:12, whose React mapping wins over that of the set 2:10. Vue is
  // mapped only on the set, so that mapping applies, and without a component name the code falls
  // back to `Chip`.
  expect(await codes('3:3', chips)).toEqual(['<LargeChip size="Large" />', '<Chip size="Large" />'])
  engine.command('SET_COMPONENT_PROPERTY', { ref: '3:3', prop: 'Size', value: 'Small' })
  expect(await codes('3:3', chips)).toEqual(['<AnyChip size="Small" />', '<Chip size="Small" />'])
})

test('returns no code for layers without mappings, or if the mappings can’t be read', async () => {
  expect(await snippets('2:3', [mapping('2:1', 'React')])).toEqual([])
  // This throws at once instead of returning a rejected promise. Both must lead to an empty list.
  const mappings = () => {
    throw new Error('offline')
  }
  expect(await createCodeConnectSnippets(engine, '3:2', { fileKey: 'f', mappings })).toEqual([])
})

test('still runs the other templates if one fails', async () => {
  const published = (label: string) => mapping('2:1', label, { origin: 'cli', template: label })
  const dispose = vi.fn()
  const createSandbox: CreateSandbox = async () => ({
    async call(_, { templates }: any) {
      // Templates are keyed by file, node and label, which tells the fake sandbox which of the
      // three is running.
      if ('f|2:1|slow' in templates) throw new Error('The template took too long and was stopped')
      if ('f|2:1|odd' in templates) return { error: { type: 'ODD', message: 'no' } }
      return { imports: ['import x'], sections: [{ type: 'INSTANCE', name: 'Icon', guid: '2:2' }] }
    },
    dispose,
  })
  const mappings = ['slow', 'odd', 'good'].map(published)
  const [slow, odd, good] = await snippets('3:2', mappings, createSandbox)
  expect(slow).toMatchObject({
    code: '',
    error: { type: 'TEMPLATE_EXECUTION_ERROR', message: expect.stringContaining('too long') },
  })
  // The sandbox's own type `ODD` isn't passed on, but its message is.
  expect(odd.error).toEqual({ type: 'TEMPLATE_EXECUTION_ERROR', message: 'no' })
  expect(good.code).toBe('import x\n\n<Icon />')
  // The import text comes first, so the instance is the second segment.
  expect(good.segments[1]).toEqual({ pill: 'Icon', nodeId: '2:2' })
  // Each template gets its own sandbox, which must be disposed of even if the call throws.
  expect(dispose).toHaveBeenCalledTimes(3)
  expect((await snippets('3:2', mappings))[2].error?.message).toBe('Code Connect templates run in the app')
})
