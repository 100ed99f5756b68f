/**
 * A category of the emoji with which people can react to comments. Each emoji has an English name for the
 * search.
 */
export interface EmojiCategory {
  id: string
  /** English label, which is translated when it is shown. */
  label: string
  icon: string
  /**
   * Names must be in lower case, because the search converts only the query. A name may contain
   * extra words to search for, such as "+1" in "thumbs up +1".
   */
  emoji: readonly (readonly [emoji: string, name: string])[]
}

/**
 * The order of categories, and of the emoji in them, is also the order of search results. An emoji
 * may appear only once in the whole list, because `NAMES` uses it as a key. The labels are keys of
 * the Turkish translations too, so a changed label must be changed there as well.
 */
export const CATEGORIES: readonly EmojiCategory[] = [
  {
    id: 'people',
    label: 'Smileys & People',
    icon: '😀',
    emoji: [
      ['😀', 'grinning'],
      ['😃', 'smiley'],
      ['😄', 'smile'],
      ['😁', 'grin'],
      ['😆', 'laughing'],
      ['😅', 'sweat smile'],
      ['😂', 'joy'],
      ['🙂', 'slightly smiling'],
      ['😉', 'wink'],
      ['😊', 'blush'],
      ['😍', 'heart eyes'],
      ['🤩', 'star struck'],
      ['😘', 'kissing heart'],
      ['😋', 'yum'],
      ['😎', 'sunglasses'],
      ['🤔', 'thinking'],
      ['🤨', 'raised eyebrow'],
      ['😐', 'neutral'],
      ['😶', 'no mouth'],
      ['🙄', 'eye roll'],
      ['😏', 'smirk'],
      ['😮', 'open mouth'],
      ['😯', 'hushed'],
      ['😴', 'sleeping'],
      ['😢', 'cry'],
      ['😭', 'sob'],
      ['😱', 'scream'],
      ['😡', 'rage'],
      ['🤯', 'exploding head'],
      ['🥳', 'partying'],
      ['🥺', 'pleading'],
      ['🤗', 'hugging'],
      ['👍', 'thumbs up +1'],
      ['👎', 'thumbs down -1'],
      ['👏', 'clap'],
      ['🙌', 'raised hands'],
      ['🙏', 'pray thanks'],
      ['👌', 'ok hand'],
      ['✌️', 'victory'],
      ['🤞', 'crossed fingers'],
      ['👋', 'wave'],
      ['💪', 'muscle'],
      ['👀', 'eyes'],
      ['🧠', 'brain'],
    ],
  },
  {
    id: 'nature',
    label: 'Animals & Nature',
    icon: '🐻',
    emoji: [
      ['🐶', 'dog'],
      ['🐱', 'cat'],
      ['🦊', 'fox'],
      ['🐻', 'bear'],
      ['🐼', 'panda'],
      ['🦄', 'unicorn'],
      ['🐝', 'bee'],
      ['🌸', 'cherry blossom'],
      ['🌻', 'sunflower'],
      ['🌲', 'tree'],
      ['🌈', 'rainbow'],
      ['⭐', 'star'],
      ['🌙', 'moon'],
      ['☀️', 'sun'],
      ['⚡', 'zap lightning'],
      ['❄️', 'snowflake'],
    ],
  },
  {
    id: 'food',
    label: 'Food & Drink',
    icon: '🍔',
    emoji: [
      ['🍎', 'apple'],
      ['🍕', 'pizza'],
      ['🍔', 'hamburger'],
      ['🌮', 'taco'],
      ['🍣', 'sushi'],
      ['🍩', 'doughnut'],
      ['🍪', 'cookie'],
      ['🎂', 'birthday cake'],
      ['☕', 'coffee'],
      ['🍵', 'tea'],
      ['🍺', 'beer'],
      ['🥂', 'clinking glasses'],
    ],
  },
  {
    id: 'activity',
    label: 'Activity',
    icon: '⚽',
    emoji: [
      ['⚽', 'soccer'],
      ['🏀', 'basketball'],
      ['🎯', 'dart target'],
      ['🎮', 'video game'],
      ['🎨', 'art palette'],
      ['🎵', 'musical note'],
      ['🏆', 'trophy'],
      ['🥇', 'first place medal'],
      ['🎉', 'tada party'],
      ['🎊', 'confetti'],
    ],
  },
  {
    id: 'travel',
    label: 'Travel & Places',
    icon: '🚗',
    emoji: [
      ['🚀', 'rocket'],
      ['✈️', 'airplane'],
      ['🚗', 'car'],
      ['🚲', 'bike'],
      ['🏠', 'house'],
      ['🏢', 'office'],
      ['🗺️', 'map'],
      ['🏝️', 'island'],
      ['⛰️', 'mountain'],
      ['🌍', 'earth globe'],
    ],
  },
  {
    id: 'objects',
    label: 'Objects',
    icon: '💡',
    emoji: [
      ['💡', 'bulb idea'],
      ['📌', 'pushpin'],
      ['📎', 'paperclip'],
      ['✏️', 'pencil'],
      ['📝', 'memo'],
      ['📅', 'calendar'],
      ['📷', 'camera'],
      ['💻', 'laptop'],
      ['📱', 'phone'],
      ['🔒', 'lock'],
      ['🔑', 'key'],
      ['🛠️', 'tools'],
      ['📦', 'package'],
      ['🎁', 'gift'],
    ],
  },
  {
    id: 'symbols',
    label: 'Symbols',
    icon: '❤️',
    emoji: [
      ['❤️', 'heart'],
      ['🧡', 'orange heart'],
      ['💛', 'yellow heart'],
      ['💚', 'green heart'],
      ['💙', 'blue heart'],
      ['💜', 'purple heart'],
      ['🔥', 'fire'],
      ['✨', 'sparkles'],
      ['💯', '100'],
      ['✅', 'check mark'],
      ['❌', 'cross mark'],
      ['⚠️', 'warning'],
      ['❓', 'question'],
      ['❗', 'exclamation'],
      ['➕', 'plus'],
      ['➖', 'minus'],
    ],
  },
  {
    id: 'flags',
    label: 'Flags',
    icon: '🏁',
    emoji: [
      ['🏁', 'checkered flag'],
      ['🚩', 'red flag'],
      ['🏳️', 'white flag'],
      ['🏴', 'black flag'],
      ['🇹🇷', 'turkey'],
      ['🇺🇸', 'united states'],
      ['🇬🇧', 'united kingdom'],
      ['🇩🇪', 'germany'],
      ['🇫🇷', 'france'],
      ['🇯🇵', 'japan'],
    ],
  },
]

/**
 * `flatMap` removes just the level of the categories, so the pairs of emoji and name stay whole
 * and become the map's entries. If an emoji were listed twice, its later name would replace the
 * earlier one.
 */
export const NAMES: ReadonlyMap<string, string> = new Map(CATEGORIES.flatMap(({ emoji }) => emoji))

/**
 * Reactions aren't limited to the emoji in `CATEGORIES`, since `cleanEmoji` only checks type and
 * length. An emoji without a name therefore stands for itself.
 */
export const emojiName = (emoji: string): string => NAMES.get(emoji) ?? emoji

/**
 * Each of these must be written exactly as in `CATEGORIES`, or `emojiName` won't find its name.
 */
export const FREQUENT: readonly string[] = ['👍', '❤️', '😂', '🎉', '👀', '🙏', '🔥', '✅']

/**
 * Finds the query anywhere in a name, not just at the start of a word. For example, "sun" returns
 * 😎 (sunglasses), 🌻 (sunflower) and ☀️ (sun), in the order of the categories.
 */
export function searchEmoji(query: string): string[] {
  const wanted = query.trim().toLowerCase()
  // Every name includes the empty string, so without this check a blank query would return all
  // emoji instead of none.
  return wanted ? [...NAMES].filter(([, name]) => name.includes(wanted)).map(([emoji]) => emoji) : []
}

/**
 * Size of the picker in pixels. The position is computed from these two numbers and not from a
 * measured element, so they have to change together with the picker's real size.
 */
const WIDTH = 330
const HEIGHT = 320

/**
 * Returns where the emoji picker opens: below the button, or above it if there isn't enough space, and always
 * inside the window.
 */
export function emojiPickerPosition(
  anchor: { left: number; top: number; bottom: number } | null,
  window: { width: number; height: number },
): { left: number; top: number } {
  // Without a button to open at, the picker goes near the top left corner.
  if (!anchor) return { left: 16, top: 16 }
  // Keeps 8 pixels free on both sides. In a window 800 wide, `left` is at most 800 - 330 - 8 =
  // 462. The left margin is applied last, so it wins if the window is too narrow for both.
  const left = Math.max(8, Math.min(anchor.left, window.width - WIDTH - 8))
  const below = anchor.bottom + 4
  // In a window 600 high, the picker fits below a button whose bottom is at 268 or higher up: 268
  // + 4 + 320 = 592, which leaves the margin of 8.
  const fits = below + HEIGHT <= window.height - 8
  // If there is too little space above as well, the top margin wins and the picker may cover the
  // button. With the button's top at 300, 300 - 320 - 4 = -24 becomes 8.
  return { left, top: fits ? below : Math.max(8, anchor.top - HEIGHT - 4) }
}
