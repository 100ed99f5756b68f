// The peers are installed by `npm run bench` alone; everywhere else their names must be enough for the types.
declare module '@tanstack/react-virtual'
declare module 'better-sqlite3'
declare module 'konva'
declare module 'msgpackr'
declare module 'pixi.js'
