// What meetings from Plovik cost the host: listing many, and importing a long one.
// Run: npm run bench -- meetings [meetings]
import { plovikMeetingRoutes } from "#api";
import { importPlovikDelivery } from "#intake";
import { getStoreProvider } from "#store";
import { meeting } from "#test/samples/meetings";
import { serveLibrary } from "#test/served-library";

/**
 * Fills a served library with meetings of 1,000 utterances, then times the import of one with
 * 3,000 and three listings in a row. With the default of 500, the library holds 501 meetings by
 * then.
 */
const MEETINGS = Number(process.argv[2] ?? 500);

// Disposed of when the module ends, also after an error.
await using library = await serveLibrary();
const store = getStoreProvider().open("local");

async function importOne(meetingId: string, length: number): Promise<number> {
  const said = Array.from(
    { length },
    (_, n) => `Crate ${n} of ${meetingId} goes to the cold room.`,
  );
  const delivery = { ...meeting({ meetingId, said }), deliveryId: meetingId, sequence: "1" };
  // The clock starts once the delivery is built, so making the sentences doesn't count.
  const start = performance.now();
  await importPlovikDelivery(store, { userId: "local", package: delivery });
  return performance.now() - start;
}

for (let n = 0; n < MEETINGS; n++) await importOne(`m${n}`, 1000);
console.log(`import of 3,000 utterances: ${(await importOne("long", 3000)).toFixed(0)} ms`);
// Repeated rounds show whether a listing gets cheaper after the first.
for (const round of ["first", "second", "third"]) {
  const start = performance.now();
  const { items } = (await library.ask(plovikMeetingRoutes.list)).body;
  const ms = (performance.now() - start).toFixed(0);
  console.log(`${round} list of ${items.length} meetings, whole request: ${ms} ms`);
}
