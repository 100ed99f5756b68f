import { expect, test } from 'vitest'
import { type CodeConnectMapping, mappingKey } from '../../../shared/dev/connect/mapping.ts'
import { runTemplate } from '../../../shared/dev/connect/run-template.ts'
import type { ComponentSnapshot } from '../../../shared/dev/connect/snapshot.ts'
import { renderTemplateSections } from '../../../shared/dev/connect/snippet.ts'
import { templates } from './index.ts'

const mapping = (nodeId: string, rest: Partial<CodeConnectMapping>) =>
  ({
    fileKey: 'f',
    nodeId,
    label: 'React',
    language: 'tsx',
    imports: [],
    nestable: true,
    ...rest,
  }) as CodeConnectMapping

const star = mapping('9:1', { component: 'Star', source: './star' })
const badge = mapping('9:2', {
  component: 'Badge',
  nestable: false,
  template: 'export default { example: "never" }',
})
const broken = mapping('9:3', { template: 'export default { example: nowhere }' })
const nested = new Map([star, badge, broken].map((each) => [mappingKey(each), each]))

const instance = (id: string, name: string, rest: Partial<ComponentSnapshot> = {}): ComponentSnapshot => ({
  id,
  name,
  type: 'INSTANCE',
  visible: true,
  children: [],
  ...rest,
})
const card = instance('2:1', 'Card', {
  children: [
    { ...instance('2:2', 'Title', { text: 'Hello' }), type: 'TEXT' },
    instance('2:3', 'Icon', { mapping: mappingKey(star) }),
    instance('2:4', 'Badge', { mapping: mappingKey(badge) }),
    instance('2:5', 'Broken', { mapping: mappingKey(broken) }),
    instance('2:6', 'Avatar', { mainName: 'user avatar' }),
  ],
  props: {
    Size: { type: 'VARIANT', value: 'Large', layer: null },
    'Disabled#1:2': { type: 'BOOL', value: false, layer: null },
    Icon: { type: 'INSTANCE_SWAP', value: '9:1', layer: '2:3' },
  },
})
const run = (template: string) =>
  runTemplate(card, mapping('9:9', { template }), nested, templates.createSandbox, templates.runtime)

test('a template generates the code of an instance and of the instances inside it', async () => {
  const made = await run(`// header
    import vuzir from 'vuzir'
    const card = vuzir.selectedInstance
    const size = card.getEnum('Size', { Large: 'lg' })
    const help = \`
export default nothing\`
    export default {
      example: vuzir.code\`<Card size="\${size}" off={\${card.getBoolean('Disabled')}}\${null}>\${card.findText('Title').textContent}\${card.getInstanceSwap('Icon')}\${['Badge', 'Broken', 'Avatar'].map((name) => card.findInstance(name))}</Card>\`,
      imports: ['import { Card } from "./card"'],
    }`)
  if ('error' in made) throw new Error(made.error.message)
  expect(made.imports).toEqual(['import { Card } from "./card"', 'import { Star } from "./star"'])
  expect(renderTemplateSections(made.sections, 'tsx')).toEqual({
    code: `<Card size="lg" off={false}>Hello<Star /><Badge />/* 'nowhere' is not defined */<UserAvatar /></Card>`,
    segments: [
      { text: '<Card size="lg" off={false}>Hello<Star />' },
      { pill: 'Badge', nodeId: '2:4' },
      { error: "'nowhere' is not defined" },
      { pill: 'UserAvatar', nodeId: '2:6' },
      { text: '</Card>' },
    ],
  })
})

test.each([
  [
    "const x = vuzir.selectedInstance.getString('Gone'); export default x",
    'PROPERTY_NOT_FOUND',
    /no property “Gone”/,
  ],
  ["export default vuzir.selectedInstance.getBoolean('Icon')", 'PROPERTY_TYPE_MISMATCH', /INSTANCE_SWAP/],
  ["export default vuzir.selectedInstance.findText('Gone')", 'CHILD_LAYER_NOT_FOUND', /no layer “Gone”/],
  ['export default {', 'TEMPLATE_EXECUTION_ERROR', /./],
  ["import fs from 'fs'\nexport default {}", 'TEMPLATE_EXECUTION_ERROR', /./],
  ['for (;;);\nexport default {}', 'TEMPLATE_EXECUTION_ERROR', /took too long/],
])('%s', async (template, type, message) => {
  expect(await run(template)).toEqual({ error: { type, message: expect.stringMatching(message) } })
})
