/*
 * Filters the template gallery by format, motion and origin, and builds the controls for it. The
 * options are derived from the given templates on each render, while the state holds only what the
 * user chose last. Since the templates can change, a choice is checked against the current options
 * before it is used, and one that no longer applies is ignored rather than reset. The hook returns
 * each match together with the format in which to show and insert it.
 */
import { type ReactNode, useState } from 'react'
import {
  findFormat,
  findFormatForPlatform,
  PLATFORM_NAMES,
  PLATFORMS,
  type SocialTemplate,
} from '../../../../shared/social/index.ts'
import { useBrands } from '../../../brands/brands-repository.ts'
import { Icon, MenuButton, type MenuEntry, Select, type SelectOption, useT } from '../../../design/index.ts'
import { filterTemplates, type TemplateEntry } from '../../social/templates/template-list.ts'

const ALL = ''
/** Prefix for the options that select all formats of a platform. */
const PLATFORM_PREFIX = 'platform:'

/** Returns the format in which a template is shown and inserted while the given filter option is selected. */
function shownFormatOf(template: SocialTemplate, chosen: string): string | null {
  // A plain format id applies to each template alike, and without a choice the result is null. For
  // a whole platform, the format is looked up per template, so neighbours in the gallery can have
  // different formats.
  if (!chosen.startsWith(PLATFORM_PREFIX)) return chosen || null
  return findFormatForPlatform(template, chosen.slice(PLATFORM_PREFIX.length))
}

interface Shown {
  entry: TemplateEntry
  formatId: string | null
}

/**
 * Returns the templates that match the filters, and the controls for changing the filters. A filter has no control if
 * all templates would match it.
 */
export function useTemplateFilter(templates: readonly TemplateEntry[]): {
  shown: Shown[]
  controls: ReactNode
} {
  const t = useT()
  const { brands } = useBrands()
  const [format, setFormat] = useState(ALL)
  // Three states: null shows both kinds, true only animated templates, false only still ones.
  const [animated, setAnimated] = useState<boolean | null>(null)
  const [onlyBrands, setOnlyBrands] = useState(false)

  const formats = new Set(templates.flatMap(({ data }) => Object.values(data.formats)))
  // Ids that `findFormat` doesn't know become an empty array, which `flatMap` drops, so they never
  // appear as options.
  const known = [...formats].flatMap((id) => findFormat(id) ?? [])
  const options: SelectOption<string>[] = [{ value: ALL, label: t('All formats') }]
  // Collects the values that can be selected now, without the headers, for checking the stored
  // choice below.
  const offered = new Set<string>()
  for (const platform of PLATFORMS) {
    const own = known.filter((each) => each.platform === platform)
    if (!own.length) continue
    const name = PLATFORM_NAMES[platform]
    const whole = { value: PLATFORM_PREFIX + platform, label: t('All of {name}', { name }) }
    const each = own.map(({ id, name: label }) => ({ value: id, label: t(label) }))
    // An option for the whole platform would repeat the only format if there is just one. With
    // three formats, the platform gets a header and four options; with one, a header and one
    // option.
    const values = own.length > 1 ? [whole, ...each] : each
    options.push({ header: name }, ...values)
    for (const { value } of values) offered.add(value)
  }
  // The stored format may have vanished along with its last template. Falling back here without
  // changing the state avoids an empty gallery, and the choice applies again if the format
  // returns.
  const chosen = offered.has(format) ? format : ALL
  const platform = chosen.startsWith(PLATFORM_PREFIX) ? chosen.slice(PLATFORM_PREFIX.length) : null

  const brandLibraries = new Set(brands?.flatMap(({ libraryFileKey }) => libraryFileKey ?? []))
  // True only if the test separates the templates: 2 of 5 matching gives true, 5 of 5 or 0 of 5
  // gives false, and so does an empty list.
  const differ = (test: (entry: TemplateEntry) => boolean) => templates.some(test) && !templates.every(test)
  const byMotion = differ(({ data }) => data.animated)
  const byLibrary = differ(({ library }) => library === null || brandLibraries.has(library))
  const motion = [
    { id: 'all', label: t('Animated and still'), radio: true, checked: animated === null },
    { id: 'animated', label: t('Animated'), radio: true, checked: animated === true },
    { id: 'still', label: t('Still'), radio: true, checked: animated === false },
  ]
  const lent = { id: 'brands', label: t('Only this file and the brands library'), checked: onlyBrands }
  const entries: MenuEntry[] = [
    ...(byMotion ? motion : []),
    ...(byMotion && byLibrary ? (['-'] as const) : []),
    ...(byLibrary ? [lent] : []),
  ]
  // At most one of `platform` and `formatId` is set. Motion and origin count only while their
  // control is offered; otherwise an earlier choice could hide templates with no visible way to
  // undo it.
  const filter = {
    platform,
    formatId: platform ? null : chosen || null,
    animated: byMotion ? animated : null,
    brandLibraries: byLibrary && onlyBrands ? brandLibraries : null,
  }
  // Marks the filter button. It looks at the effective filter, not the stored state, and leaves
  // out the format, which the select shows itself.
  const isOn = filter.animated !== null || filter.brandLibraries !== null

  return {
    shown: filterTemplates(templates, filter).map((entry) => ({
      entry,
      formatId: shownFormatOf(entry.data, chosen),
    })),
    controls: (known.length > 1 || entries.length > 0) && (
      <div>
        <Select label={t('Format')} value={chosen} options={options} onChange={setFormat} />
        {entries.length > 0 && (
          <MenuButton
            label={t('Filter')}
            tooltip
            align="end"
            entries={entries}
            onSelect={(id) =>
              id === 'brands'
                ? setOnlyBrands(!onlyBrands)
                : setAnimated(id === 'all' ? null : id === 'animated')
            }
            data-on={isOn ? '' : undefined}
          >
            <Icon name="24.filter" />
          </MenuButton>
        )}
      </div>
    ),
  }
}
