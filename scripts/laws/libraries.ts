/*
 * Builds random edits to a component library and to instances of its components, and checks that
 * files which get the components by publishing show the same result as the library itself. Each
 * case uses three files: the library, one that follows it through updates, and one that gets its
 * only instance at the end. `refs` links each instance in the library to its counterpart
 * elsewhere. Component edits pile up until the next instance edit, or the end, publishes and
 * applies them.
 */
import type { NodeRecord } from '../../engine/engine.ts'
import type { TestEngine } from '../../engine/fixture.ts'
import type { EngineInstance } from '../../engine/instance.ts'
import type { EngineExports } from '../../engine/module/exports.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { applyLibraryUpdates } from '../../src/renderer/editor/libraries/apply-updates.ts'
import { setLibraryEnabled } from '../../src/renderer/editor/libraries/enable-library.ts'
import { createTestFileFactory } from '../../src/renderer/editor/libraries/fixture.ts'
import { importAsset, insertLibraryComponent } from '../../src/renderer/editor/libraries/import-assets.ts'
import { librariesOf } from '../../src/renderer/editor/libraries/library-index.ts'
import { withoutRemovals } from '../../src/renderer/editor/libraries/updates.ts'
import {
  CARD,
  COMPONENT_EDITS,
  COMPONENT_LAYERS,
  describeVisibleLeafLayers,
  INSTANCE_EDITS,
  INSTANCES,
  layerAtPath,
  openSampleComponents,
  PATHS_BY_EDIT,
  type Step,
} from './instances.ts'
import { Fault, type PropertyTest } from './law.ts'

/**
 * `at` is a path: the id of an instance or component layer, then names separated by slashes.
 * `pick` is passed unchanged to the edit function.
 */
interface Change extends Omit<Step, 'does'> {
  does: keyof typeof INSTANCE_EDITS | keyof typeof COMPONENT_EDITS
}

type TestFile = Awaited<ReturnType<Awaited<ReturnType<typeof createTestFileFactory>>>>

/** Inserts a component of the library into a file, at the given position. Returns the id of the instance. */
async function insertLibraryInstance(
  file: TestFile,
  library: TestFile,
  componentId: string,
  transform: NodeRecord['transform'],
): Promise<string> {
  const { key } = library.engine.ensureAssetKeys([componentId])[0]!
  const { assets } = (await librariesOf(file.ed).manifest(library.fileKey))!
  // The key can belong to a variant. The asset that holds the variant is then used.
  const asset = assets.find((each) => each.key === key || each.variants?.some((one) => one.key === key))!
  const ref = (await insertLibraryComponent(file.ed, library.fileKey, asset))!
  file.engine.setProps([ref], { transform })
  return ref
}

/** Adds `it`, the engine's internal state, to an editor's engine, as in other engine tests. */
function withEngineState({ engine }: TestFile): TestEngine {
  const { exports, handle } = engine as unknown as { exports: EngineExports; handle: number }
  // `Object.assign` extends the engine in place, so edits through the returned value also reach
  // the engine that the test file publishes from.
  return Object.assign(engine, { it: exports.call('instance', handle) as EngineInstance })
}

/**
 * The refresh must come between publishing and reading `availableUpdates()`, so that the list
 * reflects the version just published.
 */
async function publishAndApplyUpdates(library: TestFile, { ed }: TestFile) {
  await library.publish()
  const libraries = librariesOf(ed)
  await libraries.refresh()
  await applyLibraryUpdates(ed, withoutRemovals(libraries.availableUpdates()))
}

interface Case {
  steps: Change[]
}

/**
 * Edits a library and a file that uses it. After each update, instances in the file must look like instances with equal
 * overrides in the library's own file.
 */
export const libraryUpdates: PropertyTest<Case> = {
  generateCase(d: Dice) {
    const steps = Array.from({ length: d.int(2, 10) }, (): Change => {
      const pick = d.int(0, 59)
      if (d.is(0.25))
        return {
          does: d.of(Object.keys(COMPONENT_EDITS) as (keyof typeof COMPONENT_EDITS)[]),
          at: d.of(COMPONENT_LAYERS),
          pick,
        }
      const does = d.is(0.3)
        ? 'property'
        : d.of(Object.keys(INSTANCE_EDITS) as (keyof typeof INSTANCE_EDITS)[])
      // Instance edits can also land on layers of components. `checkCase` then treats them as
      // library edits, because it looks at the path and not at the kind of edit.
      return { does, at: d.of(d.is(0.3) ? COMPONENT_LAYERS : PATHS_BY_EDIT[does]), pick }
    })
    return { steps }
  },
  async checkCase({ steps }) {
    const open = await createTestFileFactory()
    const [kit, screens, fresh] = [await open('Kit'), await open('Screens'), await open('Fresh')]
    const [library, file, later] = [withEngineState(kit), withEngineState(screens), withEngineState(fresh)]
    const refs: Record<string, string> = {}
    const compare = (what: string, all = INSTANCES, used = file) => {
      for (const ref of all) {
        const [own, there] = [
          describeVisibleLeafLayers(library, ref, true),
          describeVisibleLeafLayers(used, refs[ref]!, true),
        ]
        // Order and repetition count too. If only these differ, the fault has a heading but no `-`
        // or `+` lines, because no line is absent from the other side.
        if (own.join('\n') === there.join('\n')) continue
        throw new Fault(
          [
            `${ref} looks otherwise ${what}`,
            ...own.filter((line) => !there.includes(line)).map((line) => `- ${line}`),
            ...there.filter((line) => !own.includes(line)).map((line) => `+ ${line}`),
          ].join('\n'),
        )
      }
    }
    try {
      library.loadKiwi(openSampleComponents().encodeDocumentKiwi()!)
      const { assets } = await kit.publish()
      for (const { ed } of [screens, fresh]) await setLibraryEnabled(ed, kit.fileKey, true)
      // Copy all icons into the file, so that instances can be swapped for them.
      for (const { kind, key } of assets)
        if (kind === 'COMPONENT') await importAsset(screens.ed, kit.fileKey, key)
      for (const ref of INSTANCES) {
        const { symbolData, transform } = library.readNode(ref)!
        refs[ref] = await insertLibraryInstance(
          screens,
          kit,
          symbolData!.symbolID as unknown as string,
          transform,
        )
      }
      compare('when it is put in')
      // True while the library has component edits that are not yet published.
      let isOld = false
      const update = async (before: string) => {
        if (isOld) await publishAndApplyUpdates(kit, screens)
        isOld = false
        compare(`after an update with ${before}`)
      }
      let last = ''
      for (const { does, at, pick } of steps) {
        const [root, ...names] = at.split('/')
        const isOwn = !INSTANCES.includes(root!)
        // Both files must be level before an instance is edited, or the same edit would start from
        // different layers.
        if (!isOwn) await update(last)
        const target = layerAtPath(library, { at })
        // Earlier edits can leave a path without a layer, so such a step is skipped.
        if (!target) continue
        const deed = { ...INSTANCE_EDITS, ...COMPONENT_EDITS }[does]
        const done = deed(library, target, pick)
        last = `${does} ${at}`
        if (isOwn) {
          isOld = true
          continue
        }
        // Only the root differs between the files. If `refs['1:5']` is `7:2`, the path `1:5/Label`
        // becomes `7:2/Label`.
        const same = layerAtPath(file, { at: [refs[root!], ...names].join('/') })
        // The edit's result is compared with `!==`, so an edit that takes effect in one file but
        // reports something else in the other is a fault.
        if (!same || deed(file, same, pick) !== done)
          throw new Fault(`${does} of ${at} goes in one file only`)
        compare(`after ${does} of ${at}`)
      }
      // Component edits at the end of the list have no instance edit after them, so they are
      // published here.
      await update(last)
      const [own] = library.runCommand('INSERT_INSTANCE', { main: CARD, x: 0, y: 0 }).created
      // This file enabled the library before the later publications, so it refreshes to insert the
      // current component.
      await librariesOf(fresh.ed).refresh()
      refs[own!] = await insertLibraryInstance(fresh, kit, CARD, library.readNode(own!)!.transform)
      compare('in a new file', [own!], later)
    } finally {
      for (const { ed } of [kit, screens, fresh]) ed.engine.destroy()
    }
  },
}
