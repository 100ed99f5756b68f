/*
 * Reads a CSV file, previews what its rows would become and creates posts from them with a
 * template, a brand and one or more formats. Little is kept as state: the parsed file and the
 * user's own choices. The rest, such as the rows, the chosen formats, the number of posts and the
 * warnings, is derived again on each render, so it follows changes of the templates and brands.
 * Choosing a file only parses it; the posts are made when the user confirms. Warnings don't block
 * the import, but a count of zero does.
 */
import { useMemo, useState } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import {
  decodeCsvText,
  findBrandAndProduct,
  isTextRole,
  ROLE_LABEL,
  readCsvPosts,
  resolveFormat,
  TEXT_ROLES,
} from '../../../../shared/social/index.ts'
import { pickFiles } from '../../../boot/pick-files.ts'
import { errorText, useBrands } from '../../../brands/brands-repository.ts'
import {
  Banner,
  Button,
  Checkbox,
  Dialog,
  Select,
  showToast,
  TextInput,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useBoardBrandId } from '../../social/board-brand.ts'
import { importCsvPosts } from '../../social/many-posts.ts'
import { newStepRunner } from '../../social/post-data.ts'
import { slotsOfTemplate } from '../../social/templates/template-list.ts'
import { useTemplates } from '../social-templates/TemplatesPanel.tsx'

/**
 * Stands for "No brand" in the brand list, and for the key when there is no template.
 */
const NONE = ''
/** Maximum number of rows that are listed in the warning about texts that are too long. */
const MAX_LISTED_ROWS = 8

/** A dialog that creates posts from the rows of a CSV file. */
export function ImportCsvDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  const brands = useBrands().brands ?? []
  const templates = useTemplates()
  const boardBrand = useBoardBrandId() ?? NONE
  // The result of reading has either posts or an error, which the code below tells apart with "in"
  // checks.
  const [file, setFile] = useState<{ name: string; read: ReturnType<typeof readCsvPosts> } | null>(null)
  const [chosenKey, setKey] = useState<string | null>(null)
  // Null means that the user hasn't picked a brand here, so the board's brand applies. Picking "No
  // brand" stores NONE instead, which overrides the board's brand.
  const [picked, setPicked] = useState<string | null>(null)
  const [name, setName] = useState('')
  // Null means that the user hasn't changed the formats, so the first one offered is used. An
  // empty list means that all were unchecked.
  const [formats, setFormats] = useState<readonly string[] | null>(null)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // find the chosen template again, because the list can change while the dialog is open, when libraries provide more
  // templates
  const template = templates.find((each) => each.key === chosenKey) ?? templates[0]
  const key = template?.key ?? NONE
  // the template's own names are used for formats that belong to no platform or brand
  const names = new Map(
    Object.entries(template?.data.formats ?? {}).map(
      ([value, id]) => [id, resolveFormat(id, brands)?.name ?? value] as const,
    ),
  )
  // The names are keyed by format id, so two entries of a template with the same id give one
  // checkbox, with the label of the later one.
  const offered = [...names].map(([id, label]) => ({ id, name: label }))
  // Ids that the current template doesn't offer are dropped, because the template can change
  // without the user's doing when the list of templates does.
  const chosen = (formats ?? offered.slice(0, 1).map(({ id }) => id)).filter((id) =>
    offered.some((format) => format.id === id),
  )
  // If this id isn't among the brands, for instance before they have loaded, the list shows
  // "Unknown brand" but the id stays in use.
  const brandId = picked ?? boardBrand
  const read = file?.read
  // Without a file, or if reading it failed, there are no rows. The count is then 0 and the
  // warnings about rows don't appear.
  const rows = read && 'posts' in read ? read.posts : []
  // Each row is matched on its own, with the brand chosen here passed along for rows that name
  // none or an unknown one.
  const matches = rows.map((row) => findBrandAndProduct(row, brands, brandId || null))
  const lost = {
    brands: matches.filter(({ unknownBrand }) => unknownBrand).length,
    products: matches.filter(({ unknownProduct }) => unknownProduct).length,
  }
  // Each row is counted once per format: 12 rows and 2 formats give 24 posts. If no format is
  // checked the count is 0, which disables the button.
  const count = rows.length * chosen.length
  // Undefined if there is no template. The two checks below then report nothing.
  const slots = useMemo(() => template && slotsOfTemplate(ed, template), [ed, template])
  // The text roles that at least one row fills but no slot of the template can take. A column that
  // is empty in all rows causes no warning.
  const homeless = TEXT_ROLES.filter(
    (role) => slots && !slots.some((slot) => slot.role === role) && rows.some(({ values }) => values[role]),
  )
  // Spreading the text counts code points and not UTF-16 units, so a simple emoji counts as 1 and
  // not 2. A text of exactly maxChars still fits, and a maxChars of null means no limit.
  const isTooLong = ({ values }: (typeof rows)[number]) =>
    slots?.some(({ role, maxChars }) => {
      const text = isTextRole(role) && values[role]
      return text && maxChars !== null && [...text].length > maxChars
    })
  // row numbers as in a spreadsheet, where row 1 contains the names of the columns
  const long = rows.flatMap((row, at) => (isTooLong(row) ? [at + 2] : []))

  // If the user cancels the file picker, the earlier file and its messages stay as they are.
  const choose = async () => {
    const [found] = await pickFiles('.csv,text/csv', false)
    if (!found) return
    // An earlier problem has to go, because it would be shown in place of an error in the new
    // file.
    setProblem(null)
    setFile({
      name: found.name,
      read: readCsvPosts(decodeCsvText(new Uint8Array(await found.arrayBuffer()))),
    })
    // The file's name becomes the campaign's name only if the field is empty: "spring.csv" gives
    // "spring". The updater form sees what the user typed while the file was being read.
    setName((now) => now || found.name.replace(/\.csv$/i, ''))
  }
  // Busy is reset only after a failure, when the dialog stays open for another try. Success closes
  // the dialog.
  const run = async () => {
    setBusy(true)
    setProblem(null)
    try {
      const options = { key, brands, brandId: brandId || null, name: name.trim(), formats: chosen }
      const made = await ed.trackLoading(importCsvPosts(ed, newStepRunner(ed), rows, options))
      showToast({ message: tp(made.length, 'Made {n} post', 'Made {n} posts') })
      onClose()
    } catch (error) {
      setProblem(errorText(error))
      setBusy(false)
    }
  }
  // A failed import takes precedence over an error from reading the file.
  const error = problem ?? (read && 'error' in read ? read.error : null)
  return (
    <Dialog
      open
      size="medium"
      title={t('Import CSV')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button variant="primary" loading={busy} disabled={!count} onClick={() => void run()}>
            {count ? tp(count, 'Make {n} post', 'Make {n} posts') : t('Make posts')}
          </Button>
        </>
      }
    >
      <div className="csv-form">
        {error && (
          <Banner tone="danger" role="alert">
            {error}
          </Banner>
        )}
        <div>
          <span>{t('File')}</span>
          <Button onClick={() => void choose()}>{file?.name ?? t('Choose a CSV file…')}</Button>
          <p>
            {read && 'columns' in read
              ? `${tp(rows.length, '{n} row', '{n} rows')} · ${read.columns.join(', ')}`
              : t(
                  'Its first row names the columns: headline, body, cta, label, caption, hashtags, alt, product, brand.',
                )}
          </p>
          {read && 'others' in read && read.others.length > 0 && (
            <p>{t('Other columns are left out: {columns}.', { columns: read.others.join(', ') })}</p>
          )}
        </div>
        <div>
          <span>{t('Template')}</span>
          {templates.length ? (
            <Select
              label={t('Template')}
              size="large"
              value={key}
              options={templates.map((each) => ({ value: each.key, label: each.name }))}
              onChange={(next) => {
                // The formats belong to the template, so a switch goes back to the default, the
                // first format of the new one.
                setKey(next)
                setFormats(null)
              }}
            />
          ) : (
            <p>{t('No templates yet: save a finished post as one first.')}</p>
          )}
        </div>
        {offered.length > 0 && (
          <div>
            <span>{t('Formats')}</span>
            {offered.map(({ id, name: label }) => (
              <Checkbox
                key={id}
                label={t(label)}
                checked={chosen.includes(id)}
                onChange={(on) => setFormats(on ? [...chosen, id] : chosen.filter((each) => each !== id))}
              />
            ))}
          </div>
        )}
        <div className="csv-pair">
          <div>
            <span>{t('Brand')}</span>
            <Select
              label={t('Brand')}
              size="large"
              value={brandId && !brands.some(({ id }) => id === brandId) ? null : brandId}
              placeholder={t('Unknown brand')}
              options={[
                { value: NONE, label: t('No brand') },
                ...brands.map((brand) => ({ value: brand.id, label: brand.name })),
              ]}
              onChange={setPicked}
            />
          </div>
          <div>
            <span>{t('Campaign')}</span>
            <TextInput label={t('Campaign')} size="large" value={name} onChange={setName} />
          </div>
        </div>
        {(lost.brands > 0 || lost.products > 0 || homeless.length > 0 || long.length > 0) && (
          <Banner tone="warning">
            {[
              homeless.length > 0 &&
                t('The template has no place for these, so they are left out: {roles}.', {
                  roles: homeless.map((role) => t(ROLE_LABEL[role])).join(', '),
                }),
              long.length > 0 &&
                tp(
                  long.length,
                  'Row {rows} has more text than the template has room for.',
                  'Rows {rows} have more text than the template has room for.',
                  {
                    rows:
                      long.slice(0, MAX_LISTED_ROWS).join(', ') +
                      (long.length > MAX_LISTED_ROWS ? ', …' : ''),
                  },
                ),
              lost.brands > 0 &&
                tp(
                  lost.brands,
                  '{n} row names a brand that isn’t in the library: it gets the one chosen here.',
                  '{n} rows name a brand that isn’t in the library: they get the one chosen here.',
                ),
              lost.products > 0 &&
                tp(
                  lost.products,
                  '{n} row names a product that its brand doesn’t have: it gets none.',
                  '{n} rows name a product that their brand doesn’t have: they get none.',
                ),
            ]
              .filter(Boolean)
              .join(' ')}
          </Banner>
        )}
      </div>
    </Dialog>
  )
}
