/*
 * Turns the code mappings of a layer's component into code snippets for the inspect panel. The
 * component's file and ids are resolved first, then the mappings stored there are loaded, and the
 * layer is read into a snapshot that no longer needs the engine. Each mapping then yields one
 * snippet, either generated directly from the snapshot or by running its template in a sandbox.
 * Failures to load mappings give fewer snippets, whereas template failures are reported in the
 * snippet's `error`.
 */
import type { ComponentInfo, ReadCalls } from '../../../../engine/index.ts'
import {
  type CodeConnectMapping,
  type CodeConnectTarget,
  findMappingPerLabel,
  mappingKey,
} from '../../../shared/dev/connect/mapping.ts'
import {
  type CreateSandbox,
  createTemplateError,
  runTemplate,
  type TemplateError,
} from '../../../shared/dev/connect/run-template.ts'
import {
  type ComponentSnapshot,
  findInstances,
  MAX_SNAPSHOT_DEPTH,
  MAX_SNAPSHOT_NODES,
  snapshotPropertiesOf,
  toComponentIdentifier,
} from '../../../shared/dev/connect/snapshot.ts'
import {
  generateSnippet,
  prependImports,
  type RenderedCode,
  renderTemplateSections,
} from '../../../shared/dev/connect/snippet.ts'
import { isText } from '../../../shared/document/layer-kinds.ts'
import { sourceIdOf } from '../libraries/library-copies.ts'

export interface CodeConnectSource {
  fileKey: string | null
  mappings(fileKey: string): Promise<CodeConnectMapping[]>
  /**
   * Required to run the templates of code mappings: a function that creates a sandbox, and the script that runs a
   * template in the sandbox. If undefined, templates can't be used.
   */
  templates?: { createSandbox: CreateSandbox; runtime: string }
}
export interface CodeConnectSnippet
  extends RenderedCode,
    Pick<
      CodeConnectMapping,
      'label' | 'language' | 'source' | 'component' | 'instructions' | 'origin' | 'imports'
    > {
  error: TemplateError | null
}

type ComponentReader = Pick<ReadCalls, 'componentInfo' | 'readNode'>

const MAPPABLE_KINDS = new Set<ComponentInfo['kind']>(['INSTANCE', 'NESTED_INSTANCE', 'COMPONENT', 'VARIANT'])

/**
 * Returns the file and the ids under which the links and code mappings of a layer's component are stored. For a library
 * component, this is the library's own file.
 */
export function codeConnectTargetOf(
  engine: ComponentReader,
  id: string,
  componentInfo: ComponentInfo | null,
  fileKey: string | null,
): CodeConnectTarget | null {
  // A component set has no main component, so its own id is used.
  if (componentInfo?.kind === 'COMPONENT_SET') return fileKey ? { fileKey, nodeIds: [id] } : null
  if (!componentInfo?.main || !MAPPABLE_KINDS.has(componentInfo.kind)) return null
  const { ref, set, remote } = componentInfo.main
  // The order matters: the variant comes before its set, so that a variant's own mapping is
  // preferred and the set's mapping fills in for the labels that the variant lacks.
  const own = set ? [ref, set] : [ref]
  if (!remote) return fileKey ? { fileKey, nodeIds: own } : null
  const copies = own.map((copy) => engine.readNode(copy, { fields: COPY_FIELDS }))
  // The last copy is the set, or the component itself if it isn't a variant. It decides which
  // library file is used.
  const root = copies.at(-1)
  // If this copy has just replaced another one, its ids in the library aren't known yet.
  if (!root?.sourceLibraryKey || !sourceIdOf(root)) return null
  // A variant whose id in the library is unknown is left out, and the mappings of its set still
  // apply.
  return { fileKey: root.sourceLibraryKey, nodeIds: copies.flatMap((copy) => sourceIdOf(copy) ?? []) }
}

const COPY_FIELDS = ['sourceLibraryKey', 'publishID', 'layerKey']

/**
 * Copies a layer and its descendants into plain objects. The node count is shared by the whole
 * tree and the walk goes depth first, so once the limit is reached, the layers that come later are
 * dropped while the snapshot read so far is kept. Returns null only if the layer itself can't be
 * read.
 */
export function snapshotComponent(engine: ComponentReader, id: string): ComponentSnapshot | null {
  let count = 0
  const read = (ref: string, depth: number): ComponentSnapshot | null => {
    if (++count > MAX_SNAPSHOT_NODES || depth > MAX_SNAPSHOT_DEPTH) return null
    const node = engine.readNode(ref, { fields: ['name', 'type', 'visible', 'textData'], childIds: true })
    if (!node) return null
    const snapshot: ComponentSnapshot = {
      id: ref,
      name: node.name ?? '',
      type: node.type === 'SYMBOL' ? 'COMPONENT' : node.type,
      visible: node.visible !== false,
      children: [],
    }
    if (isText(node.type)) snapshot.text = node.textData?.characters ?? ''
    // Component information is read only where it can matter: for the root, instances and
    // components. Other layers skip the extra engine call.
    const mapped = depth === 0 || node.type === 'INSTANCE' || node.type === 'SYMBOL'
    const info = mapped ? engine.componentInfo(ref) : null
    if (info && info.kind !== 'NONE' && !info.kind.endsWith('_SUBLAYER')) {
      snapshot.props = snapshotPropertiesOf(info)
      // Only the last part of a path is the name: `Icons/Arrow` becomes `Arrow`. If nothing
      // follows the last slash, the full name is kept.
      if (info.main) snapshot.mainName = info.main.name.split('/').at(-1)?.trim() || info.main.name
      // The root is treated as an instance even if it is the main component, because the snippet
      // shows how the component is used.
      if (depth === 0) snapshot.type = 'INSTANCE'
    }
    for (const child of node.childIds ?? []) {
      const inside = read(child, depth + 1)
      if (inside) snapshot.children.push(inside)
    }
    return snapshot
  }
  return read(id, 0)
}

/** Generates code for a layer from the code mappings of its component. Returns one snippet for each mapping. */
export async function createCodeConnectSnippets(
  engine: ComponentReader,
  id: string,
  source: CodeConnectSource,
  { target }: { target?: CodeConnectTarget } = {},
): Promise<CodeConnectSnippet[]> {
  // Holds one promise per file for the duration of this call, so nested instances from the same
  // library don't load its mappings again.
  const read = new Map<string, Promise<CodeConnectMapping[]>>()
  const applying = async (wanted: CodeConnectTarget) => {
    const { fileKey } = wanted
    // The async wrapper turns an error that `mappings` throws directly into a rejection, which the
    // `catch` below then handles. A file that can't be read counts as having no mappings.
    const load = async () => source.mappings(fileKey)
    if (!read.has(fileKey))
      read.set(
        fileKey,
        load().catch(() => []),
      )
    return findMappingPerLabel(await read.get(fileKey)!, wanted)
  }
  const targetAt = (ref: string) =>
    codeConnectTargetOf(engine, ref, engine.componentInfo(ref), source.fileKey)
  // A given target replaces only the lookup for the layer itself. Nested instances are still
  // resolved through the engine.
  const own = target ?? targetAt(id)
  const mappings = own ? await applying(own) : []
  // Without mappings the snapshot isn't needed, so the layer tree isn't read.
  const root = mappings.length ? snapshotComponent(engine, id) : null
  if (!root) return []
  const inside: { node: ComponentSnapshot; mappings: CodeConnectMapping[] }[] = []
  for (const node of findInstances(root)) {
    const nested = targetAt(node.id)
    if (nested) inside.push({ node, mappings: await applying(nested) })
  }

  const snippets: CodeConnectSnippet[] = []
  for (const mapping of mappings) {
    const nested = new Map<string, CodeConnectMapping>()
    for (const { node, mappings } of inside) {
      // Nested components use only the mapping with the same label, so that a React snippet
      // doesn't contain SwiftUI code.
      const same = mappings.find((each) => each.label === mapping.label)
      // The snapshot is shared by all snippets, and this overwrites what the previous label set,
      // including with undefined. The snippets must therefore be created one after another, not in
      // parallel.
      node.mapping = same && mappingKey(same)
      if (same) nested.set(mappingKey(same), same)
    }
    snippets.push(await createSnippet(root, mapping, nested, source.templates))
  }
  return snippets
}

async function createSnippet(
  root: ComponentSnapshot,
  mapping: CodeConnectMapping,
  nestedMappings: ReadonlyMap<string, CodeConnectMapping>,
  templateSandbox: CodeConnectSource['templates'],
): Promise<CodeConnectSnippet> {
  const { label, language, source, component, instructions } = mapping
  const head = { label, language, source, component, instructions }
  // A `cli` mapping without a template is also handled here, and its snippet then has the origin
  // `ui`.
  if (mapping.origin !== 'cli' || !mapping.template) {
    // Names a component by its mapping if that gives a name, otherwise by its main component and
    // finally by the layer's own name.
    const nameOf = (node: ComponentSnapshot) =>
      nestedMappings.get(node.mapping ?? '')?.component || toComponentIdentifier(node.mainName || node.name)
    const code = generateSnippet(root, mapping, nameOf)
    return { ...head, code, imports: mapping.imports, origin: 'ui', error: null, segments: [{ text: code }] }
  }
  const answer = templateSandbox
    ? await runTemplate(root, mapping, nestedMappings, templateSandbox.createSandbox, templateSandbox.runtime)
    : { error: createTemplateError('Code Connect templates run in the app') }
  // The snippet is kept with empty code, so the error appears under its label and the other
  // mappings still get their turn.
  if ('error' in answer)
    return { ...head, code: '', imports: [], origin: 'cli', error: answer.error, segments: [] }
  const { sections, imports } = answer
  return {
    ...head,
    ...prependImports(imports, renderTemplateSections(sections, language)),
    imports,
    origin: 'cli',
    error: null,
  }
}
