/** The seconds that a recording lasts, as its container tells them; the file is never loaded whole. */
export async function secondsOf(path: string): Promise<number | undefined> {
  const { parseFile } = await import("music-metadata");
  const wanted = { duration: true, skipCovers: true, skipPostHeaders: true };
  return (await parseFile(path, wanted)).format.duration;
}
