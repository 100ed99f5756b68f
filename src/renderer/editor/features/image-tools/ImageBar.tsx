import { type ReactNode, useEffect, useRef, useState } from 'react'
import { tx } from '../../../../shared/i18n/index.ts'
import {
  Button,
  Icon,
  IconButton,
  MenuButton,
  Spinner,
  Toolbar,
  ToolbarDivider,
  ToolTextButton,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { BEFORE_CANVAS_TOOLS } from '../../../design/overlay/focus-selectors.ts'
import { timeLeftText } from '../../../transfers/texts.ts'
import {
  useEditor,
  useEngineSelection,
  useNodes,
  useStoreSlice,
  useTopic,
  useUi,
} from '../../controller/hooks.ts'
import { topmostImageFillOf } from '../../image-tools/image-target.ts'
import { IMAGE_TOOLS } from '../../image-tools/tool-list.ts'
import { type AreaTool, type ImageTools, imageToolsOf } from '../../image-tools/tools.ts'
import { ExpandImageToolbar } from './ExpandImageToolbar.tsx'
import { PromptCard } from './PromptCard.tsx'
import { VectorizeControls } from './VectorizeControls.tsx'
import './image-tools.css'

/**
 * The bar for the selected image, above the toolbar. It shows the image tools, the options of an open tool, or the
 * progress of a running one.
 */
export function ImageToolbar() {
  const ed = useEditor()
  const tools = imageToolsOf(ed)
  const { busy, mode } = useStoreSlice(tools.state, (state) => state)
  const editing = useUi((ui) => (ui.mode ?? 'design') === 'design' && ui.viewOnly !== true)
  if (!editing) return null
  if (mode === 'edit' || mode === 'make') return <PromptCard tools={tools} kind={mode} />
  if (busy) return <ToolProgressBar tools={tools} />
  if (mode === 'vectorize') return <VectorizeControls tools={tools} />
  if (mode === 'select-area') return <SelectAreaToolbar tools={tools} />
  if (mode === 'expand') return <ExpandImageToolbar tools={tools} />
  return <ImageToolButtons tools={tools} />
}

/** The image tools that have a button in the bar. */
const BAR_TOOLS = IMAGE_TOOLS.flatMap((tool) => (tool.bar ? [{ ...tool, label: tool.bar }] : []))

/** If more layers than this are selected, the bar is hidden, because users don't edit so many images at once. */
const MAX_SELECTED_LAYERS = 500
const NONE: readonly string[] = []

function ImageToolButtons({ tools }: { tools: ImageTools }) {
  const t = useT()
  const { ed } = tools
  const { refs } = useEngineSelection(ed.store)
  // Also render again when a layer gets or loses an image fill.
  const nodes = useNodes(refs.length > MAX_SELECTED_LAYERS ? NONE : refs)
  const tool = useTopic(ed.store, 'tool', (store) => store.tool)
  const [fit, setFit] = useState<number>(BAR_TOOLS.length)
  /** Whether the buttons only have icons, because there is no space for labels. Tooltips then name them. */
  const [wordless, setWordless] = useState(false)
  const row = useRef<HTMLDivElement>(null)
  const count = tool === 'MOVE' ? nodes.filter((node) => topmostImageFillOf(node)).length : 0
  const offered = BAR_TOOLS.filter(({ on }) => on === 'several' || count === 1)
  useEffect(() => {
    const element = row.current
    if (!element) return
    const measure = () => {
      const items = [...element.children] as HTMLElement[]
      const inRow = items.findIndex((item) => item.offsetTop > items[0]!.offsetTop)
      setFit(inRow < 0 ? items.length : inRow)
      setWordless(element.closest('[data-narrow]') !== null)
    }
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    // The bar is only as wide as its buttons, so its size doesn't show how much space is available. That depends on the
    // window, so observe it, too.
    if (element.closest('.editor-toolbars')) observer.observe(document.body)
    measure()
    return () => observer.disconnect()
  }, [count])
  if (count === 0) return null
  const rest = offered.slice(fit)
  return (
    <Toolbar secondary label={t('Image tools')} className="image-bar">
      <div
        className="image-bar-tools"
        ref={row}
        // Ignore the second click of a double click on "Cancel", which was at the same position until the first click.
        onClickCapture={(event) => event.detail > 1 && event.stopPropagation()}
      >
        {offered.map((tool, i) => (
          <ToolTextButton
            key={tool.id}
            icon={tool.icon}
            label={tx('image', tool.label)}
            data-image-tool={tool.id}
            data-hidden={i >= fit ? '' : undefined}
            {...(wordless && tooltipProps(tx('image', tool.label), undefined, 'top'))}
            onSelect={() => tool.open(tools)}
          />
        ))}
      </div>
      {rest.length > 0 && (
        <MenuButton
          label={t('More image tools')}
          placement="top"
          className="ds-tool-main"
          entries={rest.map(({ id, label, icon }) => ({ id, label: tx('image', label), icon }))}
          onSelect={(id) => BAR_TOOLS.find((tool) => tool.id === id)?.open(tools)}
        >
          <Icon name="24.more" />
        </MenuButton>
      )}
    </Toolbar>
  )
}

/** If a tool runs longer than this, in seconds, show the remaining time instead of a percentage. */
const SHOW_TIME_LEFT_FROM_S = 60

function ToolProgressBar({ tools }: { tools: ImageTools }) {
  const t = useT()
  const { busy, download } = useStoreSlice(tools.state, (state) => state)
  const share = download?.share ?? busy?.progress
  const left = download ? undefined : busy?.secondsLeft
  const label = download ? t('Downloading {model}…', { model: download.label }) : t(busy?.label ?? '')
  return (
    <Toolbar secondary label={t('Image tools')} className="image-bar">
      <div className="image-bar-status" role="status" data-image-busy={download ? 'download' : 'run'}>
        <Spinner />
        <span>{label}</span>
        {share !== undefined && (
          <>
            <div className="image-bar-progress">
              <div style={{ width: `${share * 100}%` }} />
            </div>
            <span className="image-bar-value">
              {left && left > SHOW_TIME_LEFT_FROM_S ? timeLeftText(left) : `${Math.round(share * 100)}%`}
            </span>
          </>
        )}
      </div>
      <Button variant="ghost" onClick={() => tools.cancel()}>
        {t('Cancel')}
      </Button>
    </Toolbar>
  )
}

const AREA_TOOLS: readonly { id: AreaTool; label: string }[] = [
  { id: 'erase', label: 'Erase' },
  { id: 'isolate', label: 'Isolate' },
  { id: 'blur', label: 'Blur' },
]

function SelectAreaToolbar({ tools }: { tools: ImageTools }) {
  const t = useT()
  const { lasso, areaTool } = useStoreSlice(tools.state, (state) => state)
  const drawn = lasso.length >= 3
  useApplyAndCancelKeys(tools, () => drawn && void tools[areaTool]())
  return (
    <Toolbar secondary label={t('Select an area')} className="image-bar">
      <span className="image-bar-hint">{t('Draw around what you want to change')}</span>
      <ToolbarDivider />
      {AREA_TOOLS.map(({ id, label }) => (
        <Button
          key={id}
          variant={id === areaTool ? 'primary' : 'ghost'}
          disabled={!drawn}
          onClick={() => void tools[id]()}
        >
          {tx('image', label)}
        </Button>
      ))}
      <CloseToolButton tools={tools} />
    </Toolbar>
  )
}

export function CloseToolButton({ tools, children }: { tools: ImageTools; children?: ReactNode }) {
  const t = useT()
  return (
    <>
      {children}
      <IconButton
        icon="24.close.small"
        label={t('Close')}
        onClick={() => {
          tools.close()
          tools.ed.focusCanvas()
        }}
      />
    </>
  )
}

/**
 * Makes Enter apply the open tool and Escape close it, wherever the focus is. Buttons and text fields still handle
 * Enter themselves.
 */
export function useApplyAndCancelKeys(tools: ImageTools, apply: () => void, cancel = () => tools.close()) {
  const latest = useRef({ apply, cancel })
  latest.current = { apply, cancel }
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
      if (document.querySelector(BEFORE_CANVAS_TOOLS)) return
      const on = event.target as Element | null
      if (event.key === 'Enter' && on?.closest?.('button, input, textarea')) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (event.key === 'Enter') latest.current.apply()
      else latest.current.cancel()
      tools.ed.focusCanvas()
    }
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [tools])
}
