export {
  chmodPrivate,
  chmodSqlitePrivate,
  libraryFiles,
  mkdirPrivate,
  writeFilePrivate,
} from "./private-files.ts";
export { replaceFile } from "./replace-file.ts";
