// Built once before all programs under test, it costs none of them its time.
export { buildTestedProgram as setup } from "../scripts/build.mjs";
