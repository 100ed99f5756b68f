/*
 * Builds the page from a handful of view settings that start from the URL and then live in
 * component state. The section setting decides which parts render, and the themes setting decides
 * how often: the tokens, icons, components and screens are drawn once per chosen theme, while the
 * usages appear a single time outside the theme columns. Filter text, column theme and the static
 * flag travel down through `GalleryProvider`, so the samples read them from context instead of
 * props. The app theme, contrast and language controls bypass this state and call setters imported
 * from the design system and the locale module.
 */
import { useState } from 'react'
import { LOCALES } from '../../shared/i18n/index.ts'
import { setLocalePreference, useLocale } from '../boot/locale.ts'
import {
  SearchField,
  SegmentedControl,
  Select,
  setHighContrast,
  setThemePreference,
  ToastHost,
  TooltipManager,
  useApplyTheme,
} from '../design/index.ts'
import { GalleryProvider } from './context.tsx'
import { readUrlOptions, SECTIONS } from './url-options.ts'
import './gallery.css'
import { ScreensSection } from './screens/index.tsx'
import { IconsSection } from './sections/Icons.tsx'
import { AllComponentSamples } from './sections/index.tsx'
import { TokensSection } from './sections/Tokens.tsx'
import { UsagesSection } from './usages/index.tsx'

/**
 * The developer page. It shows the tokens, icons and components of the design system, where the source code uses them,
 * and examples of whole screens. The page's own texts aren't translated, but the samples follow the chosen language.
 */
export default function Gallery() {
  const theme = useApplyTheme()
  const locale = useLocale()
  // The lazy initialiser parses the URL on the first render only. The values below are starting
  // points: the controls change the state without writing to the URL, so a reload returns to what
  // the URL says.
  const [address] = useState(() => readUrlOptions(location.search))
  const [themes, setThemes] = useState(address.themes)
  const [section, setSection] = useState(address.section)
  const [query, setQuery] = useState(address.query)
  // A string, because it is matched against the option values of the select. The content area
  // divides it by 100, so '200' becomes a CSS zoom of 2.
  const [zoom, setZoom] = useState('100')
  const { isStatic } = address

  // One entry per column to draw: 'both' gives light and then dark, while 'dark' gives a single
  // dark column.
  const drawn = themes === 'both' ? (['light', 'dark'] as const) : [themes]
  const isSectionShown = (name: string) => section === 'all' || section === name
  // These three sections share the same theme columns. Without this check, choosing 'screens' or
  // 'usages' would still draw columns containing nothing but the theme's name.
  const columns = isSectionShown('tokens') || isSectionShown('icons') || isSectionShown('components')
  // The screens get an empty query on purpose: they are wrapped in `ComponentSamples`, which hides
  // names that don't match, so filtering for "button" would otherwise remove both "Editor" and
  // "Home". The filter field is left out for the usages, which are rendered outside any
  // `GalleryProvider`.
  return (
    <div data-ds-gallery="" data-static={isStatic ? '' : undefined} className="gallery">
      <header className="gallery-bar">
        <h1>Design system</h1>
        <SegmentedControl
          label="Themes shown"
          value={themes}
          options={[
            { value: 'both', label: 'Both' },
            { value: 'light', label: 'Light' },
            { value: 'dark', label: 'Dark' },
          ]}
          onChange={setThemes}
        />
        <Select label="Section" width={140} value={section} options={SECTIONS} onChange={setSection} />
        {section !== 'usages' && (
          <SearchField
            label="Filter"
            placeholder="Filter components, props, files"
            value={query}
            onChange={setQuery}
            style={{ width: 220 }}
          />
        )}
        <span className="gallery-free" />
        <Select
          label="Zoom"
          width={72}
          value={zoom}
          options={[
            { value: '100', label: '100%' },
            { value: '200', label: '200%' },
          ]}
          onChange={setZoom}
        />
        <Select
          label="App theme"
          width={140}
          value={theme.preference}
          options={[
            { value: 'system', label: 'Use system setting' },
            { value: 'light', label: 'Light' },
            { value: 'dark', label: 'Dark' },
          ]}
          onChange={setThemePreference}
        />
        <SegmentedControl
          label="Contrast"
          value={theme.contrast ? 'more' : 'off'}
          options={[
            { value: 'off', label: 'Normal' },
            { value: 'more', label: 'Enhanced' },
          ]}
          onChange={(value) => setHighContrast(value === 'more')}
        />
        <SegmentedControl
          label="Language"
          value={locale}
          options={LOCALES.map(({ id, label }) => ({ value: id, label }))}
          onChange={setLocalePreference}
        />
      </header>
      <main tabIndex={0} className="gallery-content" style={{ zoom: Number(zoom) / 100 }}>
        {isSectionShown('usages') && <UsagesSection />}
        {columns && (
          <div className="gallery-columns">
            {drawn.map((each) => (
              <div key={each} data-theme={each} data-gallery-theme={each} className="gallery-column">
                <GalleryProvider value={{ query, theme: each, isStatic }}>
                  <p className="gallery-theme">{each}</p>
                  {isSectionShown('tokens') && <TokensSection />}
                  {isSectionShown('icons') && <IconsSection />}
                  {isSectionShown('components') && <AllComponentSamples />}
                </GalleryProvider>
              </div>
            ))}
          </div>
        )}
        {isSectionShown('screens') &&
          drawn.map((each) => (
            <div key={each} data-theme={each} data-gallery-theme={each} className="gallery-column">
              <GalleryProvider value={{ query: '', theme: each, isStatic }}>
                <p className="gallery-theme">{each}</p>
                <ScreensSection />
              </GalleryProvider>
            </div>
          ))}
      </main>
      <TooltipManager />
      <ToastHost />
    </div>
  )
}
