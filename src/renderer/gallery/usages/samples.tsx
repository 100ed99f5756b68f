/** Renders samples for the developer page: components of the design system, and controls that a page built by hand. */
import { Component, type ComponentType, createElement, type ReactNode, useEffect, useState } from 'react'
import { ICONS } from '../../design/icons/icons.ts'
import { Icon } from '../../design/index.ts'
import * as DS from '../../design/namespace.ts'
import type { CustomControl, UsageLook } from './types.ts'

/** Components that can't be rendered inside the page, and the reason that is shown instead. */
const NOT_INLINE: Readonly<Record<string, string>> = {
  ContextMenu: 'imlecin yanında açılır',
  Popover: 'bir öğenin yanında açılır',
  FloatingPanel: 'sayfanın üstünde durur',
  Dialog: 'sayfayı kaplar',
  ColorPicker: 'bir öğenin yanında açılır',
  Portal: 'kendisi görünmez',
  ToastHost: 'sayfada bir tane olur',
  TooltipManager: 'sayfada bir tane olur',
  VirtualList: 'yüksekliğini çevresinden alır',
}

const noop = () => {}
const OPTIONS = [
  { value: 'one', label: 'One' },
  { value: 'two', label: 'Two' },
]
/** Values for required props, without which a component can't be rendered as a sample. */
const REQUIRED_PROPS: Readonly<Record<string, Readonly<Record<string, unknown>>>> = {
  Select: { value: 'one', options: OPTIONS, onChange: noop },
  SegmentedControl: { value: 'one', options: OPTIONS, onChange: noop },
  RadioGroup: { value: 'one', options: OPTIONS, onChange: noop },
  Tabs: { value: 'one', tabs: OPTIONS, onChange: noop },
  Checkbox: { checked: true, onChange: noop },
  Switch: { checked: true, onChange: noop },
  TextInput: { value: '' },
  TextArea: { value: '' },
  SearchField: { value: '', onChange: noop },
  NumericInput: { value: 12 },
  Slider: { value: 40, min: 0, max: 100, onChange: noop },
  MenuButton: { entries: [], onSelect: noop },
  InlineEdit: { value: 'Name', editing: false },
  Swatch: { color: '#0d99ff' },
  ColorInput: { color: '#0d99ff' },
  KeyCap: { children: 'K' },
  Avatar: { name: 'Deniz Yılmaz' },
  EmptyState: { title: 'Empty' },
  PanelSection: { title: 'Section' },
}

const LABELLED = /Input|Select|Field|Checkbox|Switch|Slider|Radio|Segmented|Tabs|IconButton/
const isIconName = (value: unknown) => typeof value === 'string' && /^\d+\./.test(value)

function createSampleProps(componentName: string, look: UsageLook): Record<string, unknown> {
  const { label } = look.sample
  const text = look.text ?? (typeof label === 'string' ? label : '')
  const props: Record<string, unknown> = { ...REQUIRED_PROPS[componentName] }
  for (const [key, value] of Object.entries(look.sample)) {
    const unknownIcon = /icon|prefix/i.test(key) && isIconName(value) && !ICONS.has(value as string)
    if (!unknownIcon) props[key] = value
  }
  if (componentName === 'Button' && look.props.icon && !props.icon) props.icon = '24.plus'
  if (componentName === 'Button' || look.text) props.children = text || componentName
  if (props.label === undefined && LABELLED.test(componentName)) props.label = text || componentName
  if (/IconButton$/.test(componentName) && !ICONS.has(String(props.icon))) props.icon = '24.more'
  if (componentName === 'Icon' && !ICONS.has(String(props.name))) props.name = '24.design'
  return props
}

export class SampleBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })
  render() {
    return this.state.failed ? <em>Burada çizilemiyor (bağlam ister)</em> : this.props.children
  }
}

export function DesignSystemSample({ name: componentName, look }: { name: string; look: UsageLook }) {
  const reason = NOT_INLINE[componentName]
  if (reason) return <em>Sayfada çizilmez — {reason}</em>
  const Live = (DS as unknown as Record<string, ComponentType>)[componentName]
  if (!Live) return <em>Tasarım sisteminden dışa aktarılmıyor</em>
  return <SampleBoundary>{createElement(Live, createSampleProps(componentName, look))}</SampleBoundary>
}

/**
 * Loads the pages' style sheets as text. If they were imported as CSS, the build would move them out of the bundles of
 * the pages they belong to.
 */
const STYLES = import.meta.glob<string>(['../../**/*.css', '!../../design/**'], {
  query: '?inline',
  import: 'default',
})
const loadedSheets = new Map<string, Promise<void>>()

function injectStyleSheetOnce(cssFile: string, loadCss: () => Promise<string>): Promise<void> {
  const known = loadedSheets.get(cssFile)
  if (known) return known
  const added = loadCss().then(
    (text) => document.head.append(Object.assign(document.createElement('style'), { textContent: text })),
    () => {}, // if the style sheet can't be loaded, the control appears without it
  )
  loadedSheets.set(cssFile, added)
  return added
}

/** Loads the style sheet of the page that a hand-made control comes from. Returns false while it is loading. */
function useStyleSheet(cssFile?: string): boolean {
  const load = cssFile ? STYLES[`../../${cssFile.replace(/^src\/renderer\//, '')}`] : undefined
  const [loaded, setLoaded] = useState<string>()
  useEffect(() => {
    let gone = false
    if (cssFile && load) injectStyleSheetOnce(cssFile, load).then(() => !gone && setLoaded(cssFile))
    return () => {
      gone = true
    }
  }, [load, cssFile])
  return !load || loaded === cssFile
}

export function CustomControlSample({ control }: { control: CustomControl }) {
  const { tag, type, role, cssFile } = control
  const styled = useStyleSheet(cssFile)
  if (type === 'file' || type === 'hidden') return <em>Gizli dosya girişi (bir düğmenin arkasında)</em>
  if (!styled) return null
  const className = control.className === '(dynamic)' ? undefined : control.className
  const text = control.text ?? (control.hasText ? 'Label' : '')
  const icon =
    control.icon && ICONS.has(control.icon) ? control.icon : control.hasIcon ? '24.more' : undefined
  const content = (
    <>
      {icon && <Icon name={icon} />}
      {text}
      {!icon && !text && 'Button'}
    </>
  )
  switch (tag) {
    case 'button':
      return (
        <button type="button" className={className}>
          {content}
        </button>
      )
    case 'a':
      return (
        <a href="#usages" className={className} onClick={(event) => event.preventDefault()}>
          {text || 'Link'}
        </a>
      )
    case 'input':
      return type === 'checkbox' || type === 'radio' ? (
        <input type={type} checked readOnly aria-label={text || 'Value'} className={className} />
      ) : (
        <input
          readOnly
          type={!type || type === 'dynamic' ? 'text' : type}
          aria-label={text || 'Value'}
          placeholder={text || 'Value'}
          className={className}
        />
      )
    case 'select':
      return (
        <select aria-label={text || 'Option'} className={className}>
          <option>{text || 'Option'}</option>
        </select>
      )
    case 'textarea':
      return (
        <textarea readOnly aria-label={text || 'Text'} placeholder={text || 'Text'} className={className} />
      )
    default:
      return (
        <div role={role} className={className}>
          {content}
        </div>
      )
  }
}
