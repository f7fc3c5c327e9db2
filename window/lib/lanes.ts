/** Lets at most `width` pieces of work run at a time; the others wait in the order in which they came. */
export function lanes(width: number) {
  const ends: Promise<unknown>[] = Array.from({ length: width }, () => Promise.resolve());
  return <Result>(work: () => Promise<Result>): Promise<Result> => {
    const result = ends.shift()!.then(work);
    ends.push(result.catch(() => {}));
    return result;
  };
}
