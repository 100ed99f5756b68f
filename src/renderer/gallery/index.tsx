import { useState } from 'react'
import { LOCALES } from '../../shared/i18n/index.ts'
import { setLocalePreference, useLocale } from '../boot/locale.ts'
import {
  SegmentedControl,
  setContrast,
  setThemePreference,
  ToastHost,
  TooltipManager,
  useT,
  useThemeRoot,
} from '../design/index.ts'
import './gallery.css'
import { SECTIONS } from './sections/index.ts'

/** Every control in every state, for looking at and for testing. `?gallery&section=buttons` opens one section. */
export default function Gallery() {
  const t = useT()
  const theme = useThemeRoot()
  const locale = useLocale()
  const query = new URLSearchParams(location.search)
  const [section, setSection] = useState(query.get('section') ?? SECTIONS[0]?.id)
  const shown = SECTIONS.filter((entry) => section === 'all' || entry.id === section)
  return (
    <div className="gallery">
      <nav aria-label={t('Sections')} className="gallery-nav">
        {SECTIONS.map(({ id, title }) => (
          <button
            key={id}
            type="button"
            aria-current={id === section ? 'page' : undefined}
            onClick={() => {
              query.set('section', id)
              history.replaceState(null, '', `?${query}`.replace('gallery=', 'gallery'))
              setSection(id)
            }}
          >
            {title}
          </button>
        ))}
      </nav>
      <main className="gallery-main" key={section}>
        <header className="gallery-bar">
          <SegmentedControl
            label="Theme"
            value={theme.preference}
            options={[
              { value: 'light', label: 'Light' },
              { value: 'dark', label: 'Dark' },
              { value: 'system', label: 'System' },
            ]}
            onChange={setThemePreference}
          />
          <SegmentedControl
            label="Contrast"
            value={theme.contrast ? 'more' : 'off'}
            options={[
              { value: 'off', label: 'Normal contrast' },
              { value: 'more', label: 'Enhanced' },
            ]}
            onChange={(value) => setContrast(value === 'more')}
          />
          <SegmentedControl
            label="Language"
            value={locale}
            options={LOCALES.map(({ id, label }) => ({ value: id, label }))}
            onChange={setLocalePreference}
          />
        </header>
        {shown.map(({ id, title, Section }) => (
          <section key={id} id={id} aria-label={title}>
            <h1>{title}</h1>
            <Section />
          </section>
        ))}
      </main>
      <TooltipManager />
      <ToastHost />
    </div>
  )
}
