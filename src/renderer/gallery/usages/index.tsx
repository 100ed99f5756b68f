/** Shows where the source code uses the design system, and which controls it builds by hand instead. */

import index from 'virtual:usage-index'
import { useLayoutEffect, useRef, useState } from 'react'
import { Icon } from '../../design/index.ts'
import { CustomControlSample, DesignSystemSample, SampleBoundary } from './samples.tsx'
import type { CustomControl, SourcePlace, UsageLook } from './types.ts'
import './usages.css'
import {
  describeDifferences,
  describeProps,
  describeStyleSource,
  formatSourcePlace,
  GROUPS,
  groupUsagesForNavigation,
  HANDMADE_KINDS,
  measureAppearance,
} from './descriptions.ts'

const { entries, comps, alikes, unmatched } = groupUsagesForNavigation(index)

export function UsagesSection() {
  const [chosen, setChosen] = useState(entries.find(({ group }) => group === 'core')?.id)
  const comp = comps.find(({ name }) => name === chosen)
  const kind = HANDMADE_KINDS.find(({ id }) => `handmade:${id}` === chosen)
  return (
    <div className="usages">
      <nav aria-label="Developer page">
        {GROUPS.map(({ id, title, open }) => (
          <details key={id} open={open}>
            <summary>{title}</summary>
            {entries
              .filter(({ group }) => group === id)
              .map((entry) => (
                <button
                  key={entry.id}
                  type="button"
                  aria-current={entry.id === chosen || undefined}
                  onClick={() => setChosen(entry.id)}
                >
                  {entry.name}
                  <small>{entry.meta}</small>
                </button>
              ))}
          </details>
        ))}
      </nav>
      {/* `key` resets all samples when another component is chosen, including error messages */}
      <div key={chosen} className="usages-rows">
        <h1>{comp?.name ?? kind?.label}</h1>
        {comp?.looks.map((look) => (
          <AppearanceRow key={JSON.stringify(look.props)} name={comp.name} look={look} />
        ))}
        {comp &&
          alikes
            .get(comp.name)
            ?.map((control) => (
              <ReplacementComparison
                key={controlKey(control)}
                control={control}
                name={comp.name}
                looks={comp.looks}
              />
            ))}
        {kind &&
          unmatched
            .filter(({ tag }) => kind.is(tag))
            .map((control) => <UnmatchedControlRow key={controlKey(control)} control={control} />)}
      </div>
    </div>
  )
}

const controlKey = ({ locs }: CustomControl) => (locs[0] ? formatSourcePlace(locs[0]) : '')

function AppearanceRow({ name: componentName, look }: { name: string; look: UsageLook }) {
  return (
    <div data-usage-look="" className="usages-row">
      <div className="usages-sample">
        <DesignSystemSample name={componentName} look={look} />
      </div>
      <div>
        <strong>{describeProps(look.props, componentName)}</strong>
        <PropsCode props={look.props} />
        <SourcePlaceList locs={look.locs} count={look.count} />
      </div>
    </div>
  )
}

function PropsCode({ props }: { props: UsageLook['props'] }) {
  const inputs = Object.entries(props).map(([key, value]) => (value === '✓' ? key : `${key}=${value}`))
  return <code>{inputs.join(' ') || 'varsayılan props'}</code>
}

function SourcePlaceList({
  locs: locations,
  count: totalCount,
}: {
  locs: readonly SourcePlace[]
  count: number
}) {
  const files = new Set(locations.map(({ file }) => file)).size
  return (
    <details className="usages-places">
      <summary>
        {totalCount} yerde{files > 1 && ` · ${files} dosya`}
      </summary>
      <ul>
        {locations.map((place) => (
          <li key={formatSourcePlace(place)} title={`${place.file}:${place.line}`}>
            {formatSourcePlace(place)}
          </li>
        ))}
        {totalCount > locations.length && <li>… {totalCount - locations.length} daha</li>}
      </ul>
    </details>
  )
}

/**
 * Shows a hand-made control next to the design system's component that could replace it, and lists their measured
 * differences.
 */
function ReplacementComparison({
  control,
  name: replacementName,
  looks,
}: {
  control: CustomControl
  name: string
  looks: readonly UsageLook[]
}) {
  const mine = useRef<HTMLDivElement>(null)
  const theirs = useRef<HTMLDivElement>(null)
  const [differences, setDifferences] = useState<string[] | null>(null)
  const suggest = control.suggest ?? {}
  const icon = replacementName === 'Button' && suggest.icon ? { icon: control.icon ?? suggest.icon } : {}
  const target: UsageLook = {
    props: Object.fromEntries(
      Object.entries(suggest).map(([key, value]) => [key, key === 'icon' ? '✓' : value]),
    ),
    sample: { ...suggest, ...icon },
    text: control.text,
    locs: [],
    count: 0,
  }
  const match = control.lookIndex === undefined ? undefined : looks[control.lookIndex]
  const dynamic = control.className === '(dynamic)'

  useLayoutEffect(() => {
    if (dynamic) return
    const measure = () => {
      const a = measureAppearance(mine.current?.firstElementChild ?? null)
      const b = measureAppearance(theirs.current?.firstElementChild ?? null)
      setDifferences(a && b ? describeDifferences(a, b) : null)
    }
    measure()
    // measure again, because style sheets and fonts may not have been loaded yet
    const timer = setTimeout(measure, 120)
    return () => clearTimeout(timer)
  }, [dynamic])

  const code = Object.entries(suggest).map(([key, value]) => ` ${key}="${value}"`)
  const context = dynamic ? 'sınıfı çalışırken seçilir, burada stilsiz' : 'bağlamı olmadan tam görünmeyebilir'
  return (
    <div data-lookalike="" className="usages-row">
      <div className="usages-pair">
        <figure>
          <figcaption>Elle yapılmış{control.needsContext && ` · ${context}`}</figcaption>
          <div ref={mine} className="usages-sample">
            <SampleBoundary>
              <CustomControlSample control={control} />
            </SampleBoundary>
          </div>
        </figure>
        <Icon name="24.arrow.right" />
        <figure>
          <figcaption>Tasarım sisteminde</figcaption>
          <div ref={theirs} className="usages-sample">
            <DesignSystemSample name={replacementName} look={target} />
          </div>
        </figure>
      </div>
      <div>
        <span>
          → <code>{`<${replacementName}${code.join('')}>`}</code> ile değiştirilebilir
        </span>
        <span>
          {describeProps(target.props, replacementName)}
          {match
            ? ` · bu görünüm uygulamada zaten ${match.count} yerde var`
            : ' · bu görünüm henüz uygulamada yok'}
        </span>
        {differences &&
          (differences.length === 0 ? (
            <span>Ölçüler aynı — yalnızca kodu farklı</span>
          ) : (
            <ul>
              {differences.map((line) => (
                <li key={line}>{line}</li>
              ))}
            </ul>
          ))}
        <small title={control.cssFile}>{describeStyleSource(control)}</small>
        <SourcePlaceList locs={control.locs} count={control.count} />
      </div>
    </div>
  )
}

const BOX = /^(width|height|min-height|padding|border-radius)$/

function UnmatchedControlRow({ control }: { control: CustomControl }) {
  const { className, tag, box = {} } = control
  const declared = Object.entries(box).filter(([name]) => BOX.test(name))
  return (
    <div data-custom-control="" className="usages-row">
      <div className="usages-sample">
        <SampleBoundary>
          <CustomControlSample control={control} />
        </SampleBoundary>
      </div>
      <div>
        <strong>{className && className !== '(dynamic)' ? `.${className}` : tag}</strong>
        <small>{describeStyleSource(control)}</small>
        {declared.length > 0 && (
          <code>{declared.map(([name, value]) => `${name}: ${value}`).join('; ')}</code>
        )}
        <SourcePlaceList locs={control.locs} count={control.count} />
      </div>
    </div>
  )
}
