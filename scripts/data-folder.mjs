// The program works in its own folder, or in that of a release, which goes when a newer one comes. So the
// user's data folder is given to it as a whole path.
import { homedir } from "node:os";
import { resolve } from "node:path";

const SWITCH = "--user-data-dir";

/** "~" is left over where no shell has read it. An empty name stays one, and is refused later. */
const wholePath = (folder) =>
  folder.trim() && resolve(folder.replace(/^~(?=[\\/]|$)/, () => homedir()));

/** The same arguments, with the whole path of the data folder that they name. */
export const withDataFolder = (args) =>
  args.map((word, at) => {
    if (word.startsWith(`${SWITCH}=`))
      return `${SWITCH}=${wholePath(word.slice(SWITCH.length + 1))}`;
    return args[at - 1] === SWITCH && !word.startsWith("--") ? wholePath(word) : word;
  });

/** The variable that names a data folder, if the user has set it. */
export function dataFolderVariable() {
  const folder = process.env.KESTRILON_USER_DATA_DIR;
  return folder === undefined ? {} : { KESTRILON_USER_DATA_DIR: wholePath(folder) };
}
