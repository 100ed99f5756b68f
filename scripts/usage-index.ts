/**
 * Finds out how the source code of the pages uses the design system, and where it has custom controls instead. Every
 * build updates the result, which the developer gallery shows.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type {
  CustomControl,
  DsUsage,
  SourcePlace,
  UsageIndex,
  UsageLook,
} from '../src/renderer/gallery/usages/types.ts'

/**
 * Relative to the root that `findDesignSystemUsage` receives. `visit` appends names to it with
 * "/", so `SKIPPED` can match these paths on every platform.
 */
const PAGES = 'src/renderer'
/** Folders to skip: the design system itself, and pages for developers. */
const SKIPPED = /^src\/renderer\/(design|gallery|playground|boot\/dev)\//
/** Properties that change how a component looks. All others are content or behaviour. */
const APPEARANCE_PROPS =
  /^(variant|tone|size|icon|prefix|suffix|unit|fullWidth|width|disabled|shape|hideLabel|showLabel|prefixTone|floating|secondary|compact|chevron|collapsible|header|pad|axis|side)$/
/**
 * Only lower-case tags match, so a component such as `Button` is never taken for a custom control
 * by its name.
 */
const CONTROL_TAGS = /^(button|a|input|select|textarea)$/
/** Values of `role` that turn an element of any kind into a control. */
const CONTROL_ROLES = /^(button|option|tab|slider|switch|checkbox|radio|menuitem)$/
/**
 * Limits how many places are stored for each look or control. `count` still goes on beyond it.
 */
const MAX_PLACES = 10

/**
 * What `elementsOf` reads from one opening tag and the text after it.
 */
interface JsxElement {
  name: string
  line: number
  /** The element's properties. Values that aren't literals are replaced by "{…}". */
  inputs: Map<string, string | number | true>
  /** The source code between the element's tags, up to the first closing tag. */
  inside: string
}

/** Returns the end of the braced expression or quoted string that begins at `start`. */
function findExpressionEnd(source: string, start: number): number {
  // The result is the index after the closing character: for `{a}` at 0 it is 3. A quoted property
  // value has no escapes in JSX, so the next quote of the same kind ends it.
  const open = source[start]
  if (open !== '{') return source.indexOf(open as string, start + 1) + 1
  let depth = 0
  for (let index = start; index < source.length; index++) {
    const character = source[index] as string
    // Braces inside strings must not change the depth: in `{t('a}b')}` only the last brace ends
    // the expression. A backslash skips the character after it, so an escaped quote doesn't end
    // the string.
    if (`'"\``.includes(character)) {
      for (index++; index < source.length && source[index] !== character; index++)
        if (source[index] === '\\') index++
    } else if (character === '{') depth++
    else if (character === '}' && --depth === 0) return index + 1
  }
  // A brace that is never closed reaches to the end of the source.
  return source.length
}

/**
 * Expects the value with its quotes or braces. `"ghost"` gives ghost, `{12}` gives the number 12,
 * `{true}` gives true, and anything computed gives "{…}".
 */
function parseAttributeValue(text: string): string | number | true {
  if (text.startsWith('"')) return text.slice(1, -1)
  const inside = text.slice(1, -1).trim()
  // `{'Save'}` and `{t('Save')}` both give Save. A call with more arguments doesn't match and
  // counts as computed.
  const [, quoted] = /^(?:t\()?'((?:[^'\\]|\\.)*)'\)?$/.exec(inside) ?? []
  if (quoted !== undefined) return quoted
  if (/^-?\d+(\.\d+)?$/.test(inside)) return Number(inside)
  return inside === 'true' ? true : '{…}'
}

/**
 * Finds tags with a regular expression instead of a parser. The search goes on right after each
 * name, not after the whole element, so elements nested in children or in property values are
 * yielded too, after the one around them.
 */
function* elementsOf(source: string): Generator<JsxElement> {
  for (const { 1: name = '', index } of source.matchAll(/<([A-Za-z][\w.]*)(?=[\s/>])/g)) {
    // skip type arguments, such as `<Phase>` in `useState<Phase>`
    if (/\w/.test(source[index - 1] ?? '')) continue
    const inputs: JsxElement['inputs'] = new Map()
    // `at` moves through the opening tag, starting behind its name. The loop ends at the first
    // character that can't begin a property, normally `/` or `>`.
    let at = index + 1 + name.length
    for (;;) {
      while (/\s/.test(source[at] ?? '')) at++
      // Braces without a name before them are a spread or a comment. They are skipped, so
      // properties passed by a spread are unknown here.
      if (source[at] === '{') at = findExpressionEnd(source, at)
      else {
        // The slice avoids copying the rest of the file for each property.
        const [key] = /^[\w-]+/.exec(source.slice(at, at + 60)) ?? []
        if (!key) break
        at += key.length
        // A property without a value means true in JSX.
        if (source[at] !== '=') inputs.set(key, true)
        else {
          const end = findExpressionEnd(source, at + 1)
          inputs.set(key, parseAttributeValue(source.slice(at + 1, end)))
          at = end
        }
      }
    }
    const closed = source[at] === '/'
    // The first `</` may belong to a child: for `<button><b>Save</b> all</button>` this is
    // `<b>Save`.
    const inside = closed ? '' : source.slice(at + 1, source.indexOf('</', at))
    yield { name, line: source.slice(0, index).split('\n').length, inputs, inside }
  }
}

/**
 * An upper-case name is a component, whose own source holds the real element, so `role` counts
 * only on lower-case tags. Without a role, the tested string is "undefined", which doesn't match.
 */
const isControl = ({ name, inputs }: JsxElement) =>
  /^[a-z]/.test(name) && CONTROL_ROLES.test(String(inputs.get('role')))

/** Returns the text that users see between the element's tags. Returns undefined if the text is computed. */
function findVisibleText(childrenSource: string): string | undefined {
  // A translated text wins over plain text. Otherwise the tags are removed, and what remains
  // counts only if it has no braces, quotes or equals signs: `<Icon name="plus" /> Add` gives Add.
  // An empty rest gives undefined.
  const [, translated] = /\bt\(\s*'([^']+)'/.exec(childrenSource) ?? []
  const plain = childrenSource.replace(/<[^>]*>/g, '').trim()
  return translated ?? (/^[^{}"'`=]+$/.test(plain) ? plain : undefined)
}

/**
 * Counts every use, but keeps only the first places, in the order in which the files are visited.
 */
const addPlace = (where: { locs: SourcePlace[]; count: number }, at: SourcePlace) => {
  where.count++
  if (where.locs.length < MAX_PLACES) where.locs.push(at)
}

/** Returns the component of the design system that could replace a custom control, and the properties to use. */
function suggestComponent(
  element: JsxElement,
  text: string | undefined,
  icon: string | undefined,
): Pick<CustomControl, 'similarTo' | 'suggest'> {
  const { name, inputs } = element
  const type = inputs.get('type')
  // Links and elements with a role get no suggestion, so they get no `lookIndex` later either.
  if (inputs.has('role') || name === 'a') return {}
  if (name === 'button')
    return icon && !text
      ? { similarTo: 'IconButton', suggest: { icon } }
      : { similarTo: 'Button', suggest: { variant: 'ghost', ...(icon && { icon }) } }
  if (name === 'select') return { similarTo: 'Select', suggest: {} }
  if (name === 'textarea') return { similarTo: 'TextArea', suggest: {} }
  // These inputs get no suggestion. Every other type that isn't named below, including a missing
  // one, becomes a `TextInput`.
  if (type === 'file' || type === 'hidden') return {}
  return {
    similarTo: type === 'checkbox' ? 'Checkbox' : type === 'search' ? 'SearchField' : 'TextInput',
    suggest: {},
  }
}

/**
 * Returns the styles that a style sheet gives to a class. `needsContext` is the reason why a control with this class
 * would look wrong without the elements around it, if there is one.
 */
function findClassStyles(css: string, className: string): Pick<CustomControl, 'box' | 'needsContext'> {
  // Comments are removed first, because a brace or class name in them would mislead the search for
  // the rule.
  const plain = css.replace(/\/\*[^]*?\*\//g, '')
  // Takes the first rule whose selector contains the class. The lookahead keeps `.row` from
  // matching `.row-wide`. The first group holds the selector up to the class, which is needed
  // below to find an ancestor.
  const found = new RegExp(`([^{};]*\\.${className})(?![\\w-])[^{};]*\\{`).exec(plain)
  if (!found) return { needsContext: 'no rule for this class' }
  const start = found.index + found[0].length
  // the class's own declarations come before its nested rules
  const [declarations = ''] = /^[^{}]*/.exec(plain.slice(start)) ?? []
  const box = Object.fromEntries(
    [...declarations.matchAll(/([\w-]+):\s*([^;]+);/g)].map(([, name = '', value = '']) => [
      name,
      value.trim(),
    ]),
  )
  // For `.list .row`, `around` is `.list`. For `.row` alone, nothing matches and it stays
  // undefined.
  const [, around] = /(\S+)\s+\S+$/.exec((found[1] ?? '').trim()) ?? []
  const hidden = box.visibility === 'hidden' || box.opacity === '0' || box.display === 'none'
  // Only the first reason that applies is given: an ancestor in the selector, then the position,
  // then being hidden.
  const needsContext = around
    ? `styled only inside ${around}`
    : /^(absolute|fixed)$/.test(box.position ?? '')
      ? `position: ${box.position}`
      : hidden
        ? 'hidden until its parent is hovered or active'
        : undefined
  return { box, needsContext }
}

/**
 * Reads each page once and fills the two maps below. Suggestions are linked to looks only at the
 * end, when the looks of all components are known.
 */
export function findDesignSystemUsage(root: string): UsageIndex {
  // `seen` and `byLook` only help with collecting, and are removed from the result.
  const components = new Map<string, DsUsage & { seen: Set<string>; byLook: Map<string, UsageLook> }>()
  const custom = new Map<string, CustomControl>()

  const readFile = (file: string) => {
    const source = readFileSync(join(root, file), 'utf8')
    // A name counts as a component of the design system only if this file imports it from there,
    // so a local component with the same name isn't counted.
    const imported = [...source.matchAll(/import \{([^}]*)\} from '[^']*\/design\/index\.ts'/g)].flatMap(
      ([, names = '']) => names.split(',').map((name) => name.replace(/\btype\b/, '').trim()),
    )
    // Resolves style sheets against the page's folder. `join` returns backslashes on Windows,
    // which are replaced to keep the paths uniform.
    const styles = [...source.matchAll(/import '(\.[^']*\.css)'/g)].map(([, path = '']) =>
      join(file, '..', path).replaceAll('\\', '/'),
    )
    for (const element of elementsOf(source)) {
      const at = { file, line: element.line }
      const text = findVisibleText(element.inside)
      if (imported.includes(element.name)) addUse(element, at, text)
      else if (CONTROL_TAGS.test(element.name) || isControl(element)) addCustom(element, at, text, styles)
    }
  }

  const addUse = (element: JsxElement, at: SourcePlace, text: string | undefined) => {
    let use = components.get(element.name)
    if (!use) {
      use = { name: element.name, count: 0, files: 0, looks: [], seen: new Set(), byLook: new Map() }
      components.set(element.name, use)
    }
    const inputs = [...element.inputs].filter(([key]) => APPEARANCE_PROPS.test(key))
    // The icon's name is dropped, so two buttons that differ only in their icon share one look.
    const props = Object.fromEntries(
      inputs.map(([key, value]) => [
        key,
        key === 'icon' || value === true || value === '{…}' ? '✓' : String(value),
      ]),
    )
    const key = JSON.stringify(props)
    let look = use.byLook.get(key)
    if (!look) {
      // Taken from the first use with this look. Computed values aren't known here, and handlers,
      // keys, refs and styling are left out.
      const sample = Object.fromEntries(
        [...element.inputs].filter(
          ([name, value]) => value !== '{…}' && !/^(on[A-Z]|key|ref|style|class|data-)/.test(name),
        ),
      )
      look = { props, sample, text, locs: [], count: 0 }
      use.byLook.set(key, look)
      use.looks.push(look)
    }
    addPlace(look, at)
    use.count++
    use.seen.add(at.file)
  }

  const addCustom = (element: JsxElement, at: SourcePlace, text: string | undefined, styles: string[]) => {
    const given = element.inputs.get('className')
    // Only the first class counts: "row active" gives row.
    const className =
      given === undefined ? undefined : given === '{…}' ? '(dynamic)' : String(given).split(' ')[0]
    // The file is checked before it is read, because an import may lead to a path that doesn't
    // exist under the root.
    const cssFile = styles.find((path) => {
      const file = join(root, path)
      return (
        className &&
        statSync(file, { throwIfNoEntry: false }) &&
        readFileSync(file, 'utf8').includes(`.${className}`)
      )
    })
    const icon = /<Icon\b[^>]*name="([^"]+)"/.exec(element.inside)?.[1]
    const type = element.inputs.get('type')
    const role = element.inputs.get('role')
    const style =
      cssFile && className ? findClassStyles(readFileSync(join(root, cssFile), 'utf8'), className) : {}
    // Controls with the same tag, type, role and first class are one entry, even across files.
    // Without a class, the place is part of the key, so each such control stays separate.
    const key = [element.name, type, role, className ?? `${at.file}:${at.line}`].join(' ')
    let control = custom.get(key)
    if (!control) {
      // The text, icon and style sheet come from the first place found. `style` is spread after
      // `needsContext`, so the result of `findClassStyles` replaces that value; for a dynamic
      // class it is normally empty and the reason above stays.
      control = {
        tag: CONTROL_TAGS.test(element.name) ? element.name : `${element.name}[role=${role}]`,
        type: type === '{…}' ? 'dynamic' : type === undefined ? undefined : String(type),
        role: role === undefined ? undefined : String(role),
        className,
        cssFile,
        text,
        hasText: text !== undefined || /\{/.test(element.inside),
        icon,
        hasIcon: element.inside.includes('<Icon'),
        needsContext: className === '(dynamic)' ? 'class chosen at run time' : undefined,
        ...style,
        ...suggestComponent(element, text, icon),
        locs: [],
        count: 0,
      }
      custom.set(key, control)
    }
    addPlace(control, at)
  }

  // Names are sorted so that the result doesn't depend on the order in which the file system lists
  // them.
  const visit = (path: string) => {
    if (statSync(join(root, path)).isDirectory())
      for (const name of readdirSync(join(root, path)).sort()) visit(`${path}/${name}`)
    else if (/\.tsx$/.test(path) && !/\.test\.tsx$/.test(path) && !SKIPPED.test(path)) readFile(path)
  }
  visit(PAGES)

  // `files` was 0 until now; it becomes the number of different files.
  const ds = [...components.values()]
    .map(({ seen, byLook, ...use }) => ({ ...use, files: seen.size }))
    .sort((a, b) => a.name.localeCompare(b.name))
  // Points a control to the first look of the suggested component that has the same variant. A
  // plain button looks for a `Button` with variant ghost; a suggestion without a variant matches a
  // look without one. If the pages never use the component, there is no index.
  for (const control of custom.values()) {
    const looks = ds.find(({ name }) => name === control.similarTo)?.looks ?? []
    const variant = control.suggest?.variant
    const index = looks.findIndex(({ props }) => props.variant === variant)
    if (control.similarTo && index >= 0) control.lookIndex = index
  }
  return { ds, custom: [...custom.values()] }
}
