// Libraries that ours are compared with. Only `npm run bench` installs them, so elsewhere they have no types.
declare module '@tanstack/react-virtual'
declare module 'better-sqlite3'
declare module 'konva'
declare module 'msgpackr'
declare module 'pixi.js'
