/** The application's version, where the back end's own answer isn't at hand. A test keeps it equal to package.json. */
export const APP_VERSION = '2.4.0'
