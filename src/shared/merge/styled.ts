import { SLOT_FIELDS, STYLE_SLOT, STYLE_SLOTS } from '../styles/styles.ts'
import { type Id, idText } from '../variables/values.ts'

/** What has to come from one side: a style lies over the fields it covers, so a colour beside another style never shows. */
export interface StyledUnit {
  names: readonly string[]
  /** The field that a review tells of. */
  told: string
}

const styleOf = (value: unknown) => idText((value as { guid?: Id } | undefined)?.guid)

/** Of the fields that each side changed: those that belong together, where the sides want other styles. */
export function styledUnits(
  own: ReadonlySet<string>,
  theirs: ReadonlySet<string>,
  values: (name: string) => readonly [mine: unknown, theirs: unknown],
): StyledUnit[] {
  return STYLE_SLOTS.flatMap((slot) => {
    const id = STYLE_SLOT[slot].field
    const covered: readonly string[] = SLOT_FIELDS[slot]
    const names = [id, ...covered].filter((name) => own.has(name) || theirs.has(name))
    const [mine, other] = values(id).map(styleOf)
    if (mine === other || !names.some((name) => own.has(name)) || !names.some((name) => theirs.has(name)))
      return []
    return [{ names, told: covered.find((name) => own.has(name) && theirs.has(name)) ?? id }]
  })
}
