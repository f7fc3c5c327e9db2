// The programs under test show the built page; made once before them, it costs none of them its time.
export { buildPage as setup } from "../scripts/page.mjs";
