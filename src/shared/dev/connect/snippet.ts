/*
 * Writes the code that developers see for a connected component. For mappings without a template,
 * an instance's properties become attributes, and a table of language forms decides how
 * attributes, tags and imports look. For templates, the returned sections are joined into one
 * string, with parallel segments that keep instances and errors distinguishable.
 */
import { toKotlinString, toSwiftString } from '../native.ts'
import type { CodeConnectMapping } from './mapping.ts'
import {
  type ComponentSnapshot,
  findSnapshotNode,
  type SnapshotProperty,
  toComponentIdentifier,
  toPropertyIdentifier,
} from './snapshot.ts'

export type SnippetSegment = { text: string } | { pill: string; nodeId: string } | { error: string }
export interface RenderedCode {
  code: string
  segments: SnippetSegment[]
}
/** A part of a template's output. */
export type TemplateSection =
  | { type: 'CODE'; code: string }
  | { type: 'INSTANCE'; name: string; guid: string }
  | { type: 'ERROR'; message: string }

/**
 * Defines how code in a language writes a component with its attributes. `attribute` and `swapped` return null for
 * attributes that are left out.
 */
interface LanguageSyntax {
  attribute: (key: string, value: boolean | string) => string | null
  swapped: (key: string, name: string) => string | null
  tag: (component: string, attributes: readonly string[]) => string
  imports: boolean
}

/**
 * More than two attributes are put on lines of their own. The ending then also starts a line, so
 * its leading space is trimmed.
 */
const element =
  (end: (component: string) => string) =>
  (component: string, attributes: readonly string[]): string =>
    attributes.length > 2
      ? [`<${component}`, ...attributes.map((each) => `  ${each}`), end(component).trimStart()].join('\n')
      : `<${[component, ...attributes].join(' ')}${end(component)}`
const call = (component: string, attributes: readonly string[]): string =>
  attributes.length > 2
    ? `${component}(\n${attributes.map((each) => `  ${each}`).join(',\n')}\n)`
    : `${component}(${attributes.join(', ')})`

/**
 * The ampersand must be replaced first. Otherwise, the ampersands of the entities added afterwards
 * would be escaped again.
 */
const inQuotes = (text: string) =>
  `"${text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('\n', '&#10;')}"`

const JSX: LanguageSyntax = {
  attribute(key, value) {
    if (typeof value === 'boolean') return value ? key : `${key}={false}`
    // In plain quotes, JSX interprets entities such as "&amp;" but no escape sequences. Texts with either are written
    // in braces.
    const text = JSON.stringify(value)
    // `Hi` gives `title="Hi"`. A text with a quote has a backslash after `JSON.stringify`, so it
    // is written in braces.
    return /[&\\]/.test(text) ? `${key}={${text}}` : `${key}=${text}`
  },
  swapped: (key, name) => `${key}={<${name} />}`,
  tag: element(() => ' />'),
  imports: true,
}
const FORMS: Partial<Record<string, LanguageSyntax>> = {
  swift: {
    attribute: (key, value) => `${key}: ${typeof value === 'string' ? toSwiftString(value) : value}`,
    swapped: (key, name) => `${key}: ${name}()`,
    tag: call,
    imports: false,
  },
  kotlin: {
    attribute: (key, value) => `${key} = ${typeof value === 'string' ? toKotlinString(value) : value}`,
    swapped: (key, name) => `${key} = { ${name}() }`,
    tag: call,
    imports: false,
  },
  vue: {
    attribute: (key, value) =>
      typeof value === 'string' ? `${key}=${inQuotes(value)}` : value ? key : `:${key}="false"`,
    // Null leaves the attribute out, so swapped instances don't appear in Vue code.
    swapped: () => null,
    tag: element(() => ' />'),
    imports: true,
  },
  html: {
    attribute: (key, value) => (typeof value === 'string' ? `${key}=${inQuotes(value)}` : value ? key : null),
    swapped: () => null,
    tag: element((component) => `></${component}>`),
    imports: false,
  },
}
/**
 * Languages without an entry, such as `tsx` and `raw`, are written as JSX.
 */
const formOf = (language: string) => FORMS[language] ?? JSX

const componentOf = (root: ComponentSnapshot, { component }: Pick<CodeConnectMapping, 'component'>) =>
  component || toComponentIdentifier(root.mainName || root.name)

export function mappingImports(mapping: CodeConnectMapping, componentName: string): string[] {
  // Imports stored in the mapping win, even for languages whose form has `imports` set to false.
  // An import is derived from the source only if there are none.
  if (mapping.imports.length) return mapping.imports
  if (!mapping.source || !formOf(mapping.language).imports) return []
  return [`import { ${componentName} } from ${JSON.stringify(mapping.source)}`]
}

/** Returns code for a component with the property values of an instance. Used for mappings without a template. */
export function generateSnippet(
  instance: ComponentSnapshot,
  mapping: CodeConnectMapping,
  componentNameOf: (swapped: ComponentSnapshot) => string,
): string {
  const form = formOf(mapping.language)
  const component = componentOf(instance, mapping)
  const attribute = ([name, { type, value, layer }]: [string, SnapshotProperty]): string | null => {
    const key = toPropertyIdentifier(name)
    // Anything but true, including null, counts as false. What that writes depends on the
    // language: `key={false}` in JSX, nothing in HTML.
    if (type === 'BOOL') return form.attribute(key, value === true)
    if (type === 'TEXT' || type === 'VARIANT')
      return form.attribute(key, typeof value === 'string' ? value : '')
    // The swapped layer must be the instance itself or a layer inside it. If it isn't found, the
    // property is left out, as are properties of other types.
    const swapped = type === 'INSTANCE_SWAP' && layer && findSnapshotNode(instance, layer)
    return swapped ? form.swapped(key, componentNameOf(swapped)) : null
  }
  // `?? []` removes attributes that are null, so they don't count towards the limit for line
  // breaks.
  const attributes = Object.entries(instance.props ?? {}).flatMap((property) => attribute(property) ?? [])
  const tag = form.tag(component, attributes)
  const imports = mappingImports(mapping, component)
  return imports.length ? `${imports.join('\n')}\n\n${tag}` : tag
}

export function renderTemplateSections(sections: readonly TemplateSection[], language: string): RenderedCode {
  const calls = language === 'swift' || language === 'kotlin'
  const pieces = sections.map((section): [code: string, segment: SnippetSegment] => {
    if (section.type === 'CODE') return [section.code, { text: section.code }]
    if (section.type === 'INSTANCE') {
      const { name, guid } = section
      return [calls ? `${name}()` : `<${name} />`, { pill: name, nodeId: guid }]
    }
    return [`/* ${section.message.replaceAll('*/', '* /')} */`, { error: section.message }]
  })
  // Pieces are joined without a separator, so any line breaks between sections must come from the
  // sections themselves.
  return { code: pieces.map(([code]) => code).join(''), segments: pieces.map(([, segment]) => segment) }
}

export function prependImports(imports: readonly string[], rendered: RenderedCode): RenderedCode {
  if (!imports.length) return rendered
  const head = `${imports.join('\n')}\n\n`
  // The head is added to both the code and the segments, which keeps them in step. The given
  // object isn't changed.
  return { code: head + rendered.code, segments: [{ text: head }, ...rendered.segments] }
}
