/*
 * Checks the way from a prompt to finished layers: the choice of a kit, the readable text colour,
 * the parsing of a plan and the layout of the result. The layout test builds a draft with all
 * blocks of a kit in each of its themes, lets createNodes apply it in a test agent, and compares
 * the resulting positions and sizes with those of the parents.
 */
import { expect, test } from 'vitest'
import { createNodes } from '../../../agents/tools/create-nodes.ts'
import { createTestAgent } from '../../../agents/tools/fixture.ts'
import { buildDraft, firstCreatedId } from './build.ts'
import { chooseKit, KITS } from './kits.ts'
import { type DraftPlan, parseDraftPlan } from './plan.ts'
import { readableTextColor } from './theme.ts'

// Web words outrank app words: the landing page for an app matches both patterns and still gets
// the website kit.
test.each([
  ['A pricing page for a bakery', 'website'],
  ['Fırın uygulaması için sepet ekranı', 'app'],
  ['A landing page for an app', 'website'],
  ['Wireframe of a login screen', 'app-wireframe'],
])('plans “%s” with the kit %s', (prompt, kit) => expect(chooseKit('auto', prompt).id).toBe(kit))

test.each([
  ['#ffcc00', '#141414'],
  ['#1e40af', '#FFFFFF'],
  ['blue', '#FFFFFF'],
])('on the background %s, the readable text colour is %s', (color, on) =>
  expect(readableTextColor(color)).toBe(on),
)

test('drops unknown blocks from a plan and limits its size', () => {
  const blocks = [
    { block: 'other' },
    ...Array(30).fill({ block: 'nav', props: { links: Array(20).fill('a'), x: null } }),
  ]
  const plan = parseDraftPlan({ platform: 'web', blocks }, ['nav'])
  // Of 31 blocks, the unknown one is dropped and the remaining 30 are cut to 24.
  expect(plan).toMatchObject({ name: 'First Draft', blocks: { length: 24 } })
  expect(plan.blocks[0]!.props).toEqual({ links: Array(12).fill('a') })
  expect(() => parseDraftPlan({ platform: 'web', blocks: [{ block: 'x' }] }, ['nav'])).toThrow(/no blocks/)
})

const LONG = 'Müşteri değerlendirmeleri ve yanıtları'

test.each(KITS.flatMap((kit) => kit.themes.map((theme) => [`${kit.id} ${theme.id}`, kit, theme] as const)))(
  'in %s, no block lets long words stick out',
  async (_name, kit, theme) => {
    const { env, ed } = await createTestAgent()
    // Written directly instead of parsed, so parseDraftPlan's limits don't apply.
    const plan: DraftPlan = {
      name: 'Draft',
      platform: kit.platform,
      blocks: kit.blocks.map(({ id, props }) => ({
        block: id,
        props: Object.fromEntries(
          Object.entries(props).map(([name, what]) => [
            name,
            what.startsWith('list') ? Array(4).fill(LONG) : LONG,
          ]),
        ),
      })),
    }
    const result = createNodes(env, { nodes: [buildDraft(plan, kit, theme)] })
    expect(JSON.stringify(result)).toContain('everything applied')
    const frame = firstCreatedId(result)
    const layers = ed.engine.readNodes([frame], { subtree: true, childIds: true })
    const byId = new Map(layers.map((layer) => [layer.guid, layer]))
    const outside = layers.flatMap((layer) => {
      const [parent, at] = [byId.get(layer.parentIndex?.guid ?? ''), layer.transform!]
      if (!parent) return []
      // Positions are relative to the parent, and less than 1 px of overhang is tolerated on each
      // side.
      const isIn =
        at.m02 > -1 &&
        at.m12 > -1 &&
        at.m02 + layer.size!.x < parent.size!.x + 1 &&
        at.m12 + layer.size!.y < parent.size!.y + 1
      // A text squeezed to almost no width lies inside its parent, yet must count as a failure.
      const isSeen = layer.size!.x >= 1 || layer.type !== 'TEXT'
      return isIn && isSeen ? [] : [`${parent.name} › ${layer.name}`]
    })
    expect(outside).toEqual([])
  },
)
