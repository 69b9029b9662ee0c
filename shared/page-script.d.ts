/** A script for web pages, bundled with all it imports (scripts/page-script.mjs). */
declare module '*?script' {
  const source: string;
  export default source;
}
