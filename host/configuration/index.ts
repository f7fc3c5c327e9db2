export { config, reloadConfig, type Config } from "./config.ts";
