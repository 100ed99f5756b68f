import { type Attributes, blendStyle, tagText } from './svg-markup.ts'

interface Group {
  attributes: Attributes
  written: boolean
}

const says = ({ attributes }: Group): boolean => Object.values(attributes).some(Boolean)
/** On the canvas such a group doesn't come between a layer and what it blends with. */
const passesThrough = ({ attributes: { id: _, 'clip-path': __, ...others } }: Group): boolean =>
  !Object.values(others).some(Boolean)

/** The elements of a file or a mask, one a line. A group is written once something stands in it. */
export class SvgLines {
  readonly lines: string[] = []
  private readonly groups: Group[] = []
  /** For each `open`, the group that blends for it from further out */
  private readonly lifted: (Group | null)[] = []

  /** `isShownFaded`: whether the lines are shown in a group that isn't fully opaque. */
  constructor(private readonly isShownFaded = false) {}

  /**
   * In SVG a clip sets its content apart, so that nothing in it could blend with a frame's own fill. What blends
   * leaves the clips around it and takes them in again.
   */
  open(attributes: Attributes, blendMode?: string): void {
    const style = blendStyle(blendMode)
    const { groups } = this
    const passing = style ? groups.findLastIndex((group) => !passesThrough(group)) + 1 : groups.length
    const clip = groups.findIndex((group, i) => i >= passing && group.attributes['clip-path'])
    const outer = clip < 0 ? null : { attributes: { style }, written: false }
    if (outer) {
      this.endFrom(clip)
      groups.splice(clip, 0, outer)
    }
    this.lifted.push(outer)
    groups.push({ attributes: style && !outer ? { ...attributes, style } : attributes, written: false })
  }

  /** What comes next lies in something half clear. */
  get fades(): boolean {
    return this.isShownFaded || this.groups.some(({ attributes }) => !!attributes.opacity)
  }

  close(): void {
    const { groups } = this
    this.endFrom(groups.length - 1)
    groups.pop()
    const outer = this.lifted.pop()
    if (!outer) return
    this.endFrom(groups.indexOf(outer))
    groups.splice(groups.indexOf(outer), 1)
  }

  /** Where the next line will stand, once the groups around it are written. */
  next(): number {
    for (const group of this.groups) {
      if (group.written || !says(group)) continue
      this.lines.push(tagText('g', group.attributes, '>'))
      group.written = true
      // it may be written again, and ids are unique
      group.attributes = { ...group.attributes, id: false }
    }
    return this.lines.length
  }

  add(line: string): number {
    const at = this.next()
    this.lines.push(line)
    return at
  }

  /** Everything written so far goes into one group; false where that would change more than the group says. */
  enclose(attributes: Attributes): boolean {
    const { groups, lines } = this
    if (lines.length === 0 || !groups.every(passesThrough)) return false
    this.endFrom(0)
    // on the same line, since others are known by their number
    lines[0] = `${tagText('g', attributes, '>')}\n${lines[0]}`
    lines[lines.length - 1] += '\n</g>'
    return true
  }

  private endFrom(first: number): void {
    for (const group of this.groups.slice(first)) {
      if (group.written) this.lines.push('</g>')
      group.written = false
    }
  }
}
