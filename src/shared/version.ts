import project from '../../package.json' with { type: 'json' }

/** The application's version, for the page too. */
export const APP_VERSION = project.version
