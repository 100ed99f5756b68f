import type { MouseEvent } from 'react'
import { ScrollArea, Tabs, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { isEditable, isKeyboardControl } from '../../input/key-targets.ts'
import { DesignPanel } from '../../panel/DesignPanel.tsx'
import { useFieldsFirstTabOrder } from '../../panel/tab-order.ts'
import { panelPartForSlot } from '../../registry.ts'
import { SlotErrorBoundary } from '../../shell/SlotErrorBoundary.tsx'
import { RightHeader } from '../header/RightHeader.tsx'
import { ZoomMenu } from '../header/ZoomMenu.tsx'

/** The right panel of the design, draw and motion modes, with the tabs "Design" and "Prototype". */
export function RightPanel() {
  const t = useT()
  // `runAllNow` finishes pending updates of the panel before each click or key press. Otherwise, the user could edit a
  // section that still shows the previous selection.
  const ed = useEditor()
  const { runAllNow } = ed.frameQueue
  const Prototype = panelPartForSlot('prototype')
  const tab = useUi((ui) => (Prototype && ui.rightTab === 'prototype' ? 'prototype' : 'design'))
  // After a mouse click on a button, return the focus to the canvas. Otherwise, Space and Enter would press the button
  // again instead of triggering the canvas shortcuts.
  const onClick = ({ detail, currentTarget }: MouseEvent) => {
    const { activeElement } = document
    if (
      detail > 0 &&
      currentTarget.contains(activeElement) &&
      isKeyboardControl(activeElement) &&
      !isEditable(activeElement)
    )
      ed.focusCanvas()
  }
  return (
    <div
      ref={useFieldsFirstTabOrder()}
      className="design-panel"
      data-panel="right"
      data-mode={useUi((ui) => ui.mode)}
      onClick={onClick}
      onPointerDownCapture={runAllNow}
      onKeyDownCapture={runAllNow}
      onFocusCapture={runAllNow}
    >
      <RightHeader />
      <div className="design-tabs">
        <Tabs
          label={t('Panel')}
          value={tab}
          tabs={[
            { value: 'design', label: t('Design') },
            ...(Prototype ? [{ value: 'prototype', label: t('Prototype') }] : []),
          ]}
          onChange={(rightTab) => ed.ui.set({ rightTab })}
          idBase="right"
        />
        <ZoomMenu />
      </div>
      <ScrollArea
        key={tab}
        className="design-scroll"
        role="tabpanel"
        id={`right-panel-${tab}`}
        aria-label={tab === 'prototype' ? t('Prototype') : t('Design')}
      >
        {Prototype && tab === 'prototype' ? (
          <SlotErrorBoundary name="panel prototype">
            <Prototype />
          </SlotErrorBoundary>
        ) : (
          <DesignPanel />
        )}
      </ScrollArea>
    </div>
  )
}
