import manifest from '../../package.json' with { type: 'json' }

/** Title of windows, and the client's name towards the system. */
export const APP_NAME = manifest.productName
