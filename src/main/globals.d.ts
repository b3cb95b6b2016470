/** The application's version, put in by the build. */
declare const __APP_VERSION__: string
