/*
 * Runs the template of a component mapping in a sandbox and returns its sections and imports, or
 * an error object. Mappings without a template get a generated one, so the runtime handles both
 * kinds alike. The root mapping and the nested ones are sent together, stored under their mapping
 * keys, by which layers refer to them.
 */
import { type CodeConnectMapping, extractTemplateBatchData, mappingKey } from './mapping.ts'
import type { ComponentSnapshot } from './snapshot.ts'
import { mappingImports, type TemplateSection } from './snippet.ts'

export interface Sandbox {
  call(name: string, ...args: unknown[]): Promise<unknown>
  dispose(): void
}
export type CreateSandbox = (options: {
  kind: 'template'
  code: string
  api: Record<string, unknown>
  timeoutMs: number
  memoryMb: number
}) => Promise<Sandbox>

const ERROR_TYPES = [
  'PROPERTY_NOT_FOUND',
  'CHILD_LAYER_NOT_FOUND',
  'PROPERTY_TYPE_MISMATCH',
  'TEMPLATE_EXECUTION_ERROR',
] as const
export interface TemplateError {
  type: (typeof ERROR_TYPES)[number]
  message: string
}
type TemplateResult = { sections: TemplateSection[]; imports: string[] } | { error: TemplateError }

/**
 * A type outside the known list, or none, becomes `TEMPLATE_EXECUTION_ERROR`.
 */
export const createTemplateError = (message: string, type?: unknown): TemplateError => ({
  type: ERROR_TYPES.find((each) => each === type) ?? 'TEMPLATE_EXECUTION_ERROR',
  message,
})

/** Returns a template for a mapping that a user entered. It writes the component's tag without attributes. */
function createDefaultTemplate(mapping: CodeConnectMapping): string {
  const component = mapping.component || 'Component'
  const imports = JSON.stringify(mappingImports(mapping, component))
  // The text is placed inside a template literal, so backslashes, backticks and dollar signs get a
  // backslash in front.
  const text = `<${component} />`.replace(/[\\`$]/g, '\\$&')
  return `export default { example: vuzir.code\`${text}\`, imports: ${imports}, metadata: { nestable: ${mapping.nestable} } }`
}

/**
 * Runs a mapping's template for the inspected layer, in a sandbox. `runtimeCode` is the script that defines `__ccRun`.
 */
export async function runTemplate(
  root: ComponentSnapshot,
  mapping: CodeConnectMapping,
  nestedMappings: ReadonlyMap<string, CodeConnectMapping>,
  createSandbox: CreateSandbox,
  runtimeCode: string,
): Promise<TemplateResult> {
  const entry = (each: CodeConnectMapping) => ({
    template: each.template || createDefaultTemplate(each),
    batch: each.template ? extractTemplateBatchData(each.template) : undefined,
    nestable: each.nestable,
    component: each.component,
    label: each.label,
  })
  // If a nested mapping has the same key as the root mapping, the nested entry replaces it,
  // because later pairs win.
  const templates = Object.fromEntries(
    [[mappingKey(mapping), mapping] as const, ...nestedMappings].map(([key, each]) => [key, entry(each)]),
  )
  const { language } = mapping
  let sandbox: Sandbox | undefined
  try {
    sandbox = await createSandbox({
      kind: 'template',
      code: runtimeCode,
      api: {},
      timeoutMs: 1000,
      memoryMb: 64,
    })
    const answer = (await sandbox.call('__ccRun', {
      root: { ...root, mapping: mappingKey(mapping) },
      templates,
      language,
    })) as { error?: { type?: unknown; message?: unknown }; sections?: TemplateSection[]; imports?: string[] }
    // The runtime can report an error in its answer, which keeps a known type. Exceptions,
    // including those from creating the sandbox, reach the `catch` and get the general type.
    if (answer.error)
      return { error: createTemplateError(String(answer.error.message ?? ''), answer.error.type) }
    return { sections: answer.sections ?? [], imports: answer.imports ?? [] }
  } catch (error) {
    return { error: createTemplateError(error instanceof Error ? error.message : String(error)) }
  } finally {
    // Runs after success and failure alike. The sandbox is still undefined if its creation failed.
    sandbox?.dispose()
  }
}
