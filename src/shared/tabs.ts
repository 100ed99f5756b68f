/** Kinds of tabs. The main process and the tab strip share the types in this file. */
export type TabKind = 'file' | 'prototype' | 'new-tab' | 'developer'
export type TabStatus = 'loading' | 'ready' | 'crashed' | 'unresponsive' | 'discarded'

export const GROUP_COLORS = ['blue', 'red', 'yellow', 'green', 'purple', 'pink', 'persimmon', 'grey'] as const
export type GroupColor = (typeof GROUP_COLORS)[number]

export const GROUP_COLOR_NAMES: Record<GroupColor, string> = {
  blue: 'Blue',
  red: 'Red',
  yellow: 'Yellow',
  green: 'Green',
  purple: 'Purple',
  pink: 'Pink',
  persimmon: 'Persimmon',
  grey: 'Grey',
}

/** The id of the Home page, for functions that expect the id of a tab. Home isn't in the list of tabs. */
export const HOME_TAB_ID = 'home'
