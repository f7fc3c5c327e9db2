const currentProfileId = async () => (await window.kestrilon.profiles.list()).currentId;

/** The answer to a question about the open library; null when another one has been opened meanwhile. */
export async function askAboutLibrary<Answer>(
  ask: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer | null> {
  const askedIn = await currentProfileId();
  const switched = new AbortController();
  const stopListening = window.kestrilon.profiles.onChange(({ currentId }) => {
    if (currentId !== askedIn) switched.abort();
  });
  const answer = await ask(switched.signal);
  stopListening();
  // The host announces a switch only at its end, but lists the new profile from its beginning.
  return (await currentProfileId()) === askedIn ? answer : null;
}
