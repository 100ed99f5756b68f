import { parseArgsStringToArgv } from 'string-argv'

/** A command line's words, as a shell would take them apart. */
export const splitCommand = (line: string): string[] => parseArgsStringToArgv(line.trim())
