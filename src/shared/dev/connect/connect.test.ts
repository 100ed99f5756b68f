/*
 * Covers the pure helpers around component mappings: snippets for an instance in four languages,
 * name conversion, language detection, template headers and rendered sections. Both tests compare
 * complete results, so a change in spacing or escaping makes them fail.
 */
import { expect, test } from 'vitest'
import { type CodeConnectMapping, extractTemplateBatchData, languageOfLabel } from './mapping.ts'
import { type ComponentSnapshot, toComponentIdentifier, toPropertyIdentifier } from './snapshot.ts'
import { generateSnippet, renderTemplateSections } from './snippet.ts'

const icon: ComponentSnapshot = { id: '2:2', name: 'Icon', type: 'INSTANCE', visible: true, children: [] }
/**
 * The title holds a quote, a line break and a dollar sign, which the languages escape differently.
 * `Gone` refers to a layer that isn't among the children, so it must be absent from every result.
 */
const card: ComponentSnapshot = {
  id: '2:1',
  name: 'Card',
  type: 'INSTANCE',
  visible: true,
  children: [icon],
  props: {
    'Has icon#1:2': { type: 'BOOL', value: true, layer: null },
    Title: { type: 'TEXT', value: 'Say "hi"\n$now', layer: null },
    Icon: { type: 'INSTANCE_SWAP', value: '9:9', layer: '2:2' },
    Gone: { type: 'INSTANCE_SWAP', value: '9:9', layer: '7:7' },
  },
}
// Three attributes are spread over lines. HTML leaves out the swapped instance, so its two
// remaining attributes stay on one line.
test.each([
  ['tsx', '<Card\n  hasIcon\n  title={"Say \\"hi\\"\\n$now"}\n  icon={<Star />}\n/>'],
  ['swift', 'Card(\n  hasIcon: true,\n  title: "Say \\"hi\\"\\n$now",\n  icon: Star()\n)'],
  ['kotlin', 'Card(\n  hasIcon = true,\n  title = "Say \\"hi\\"\\n\\$now",\n  icon = { Star() }\n)'],
  ['html', '<Card hasIcon title="Say &quot;hi&quot;&#10;$now"></Card>'],
])('a component in %s', (language, code) => {
  // A null component makes the snippet use the instance's name, and without imports or a source no
  // import lines precede the tag.
  const mapping = { language, component: null, imports: [], source: null } as unknown as CodeConnectMapping
  expect(generateSnippet(card, mapping, () => 'Star')).toBe(code)
})

test('converts names, detects languages and reads template headers', () => {
  expect(['Is disabled#12:3', '2xl', '2 columns', '#'].map(toPropertyIdentifier)).toEqual([
    'isDisabled',
    '_2xl',
    '_2Columns',
    'prop',
  ])
  expect(['Buttons/primary button', '/'].map(toComponentIdentifier)).toEqual(['PrimaryButton', 'Component'])
  expect(['Jetpack Compose', 'Rust'].map(languageOfLabel)).toEqual(['kotlin', 'raw'])
  expect(extractTemplateBatchData(' var __codeConnectBatch = {"a":1}; \nrest')).toEqual({ a: 1 })
  expect([
    extractTemplateBatchData('var __codeConnectBatch = {;'),
    extractTemplateBatchData('export default 1'),
  ]).toEqual([undefined, undefined])
  const message = 'no */ way'
  expect(renderTemplateSections([{ type: 'ERROR', message }], 'tsx').code).toBe('/* no * / way */')
})
