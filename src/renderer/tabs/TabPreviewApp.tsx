import { useEffect, useState } from 'react'
import type { TabPreviewCard } from '../../shared/bridge.ts'
import { wholeTimeAgo } from '../../shared/i18n/times.ts'
import { Icon, useApplyTheme, useT } from '../design/index.ts'
import { bridgeFor } from '../files/desktop.ts'
import { memoryText } from './card-texts.ts'
import './TabPreview.css'

export function TabPreviewApp() {
  useApplyTheme()
  const desktop = bridgeFor.tabbar()
  const [held, setHeld] = useState<{ card: TabPreviewCard; now: number } | null>(null)

  useEffect(() => {
    // make the page's background transparent, so that the window's content is visible around the card
    document.documentElement.dataset.transparent = ''
    if (!desktop) return
    const off = desktop.tabs.onPreview((card) => setHeld(card && { card, now: Date.now() }))
    desktop.ready()
    return off
  }, [desktop])

  if (!held) return null
  // With a new key, the card is created again and plays its opening animation. While the pointer moves along the tabs,
  // the key stays the same, and only the card's content changes.
  return <PreviewCard key={held.card.immediate ? 'same' : held.card.tabId} {...held} />
}

function PreviewCard({ card, now }: { card: TabPreviewCard; now: number }) {
  const t = useT()
  const { title, kind, image, time, memory, immediate } = card
  const ago = time && wholeTimeAgo(time.at, now)
  return (
    <div data-ds="TabPreview" className="tab-preview" data-immediate={immediate ? '' : undefined}>
      <div className="tab-preview-picture">
        {image ? (
          <img src={image} alt="" draggable={false} />
        ) : (
          <Icon name={kind === 'prototype' ? '16.play' : '16.design'} size={24} />
        )}
      </div>
      <div className="tab-preview-texts">
        <b>{title}</b>
        {time && (
          <span>
            {time.kind === 'edited'
              ? t('Edited {time}', { time: ago })
              : t('Last viewed {time}', { time: ago })}
          </span>
        )}
        {memory && <span>{memoryText(memory)}</span>}
      </div>
    </div>
  )
}
