/*
 * Offers the timeline's views as questions to a thread. Each is wrapped so that its answer leaves
 * as the bytes of its JSON, while null stays null and still tells the asker that there is no
 * answer.
 */
import type { SqliteStoreImpl } from "#store";
import type { Questions } from "#threads";
import { jsonBytes } from "../json-bytes.ts";
import { timelineBuckets } from "./buckets.ts";
import { intervalPage, listPage } from "./pages.ts";
import { eventDetail, readTimeline } from "./timeline.ts";

export const questions = {
  read: asJson(readTimeline),
  buckets: asJson(timelineBuckets),
  list: asJson(listPage),
  intervals: asJson(intervalPage),
  detail: asJson(eventDetail),
} satisfies Questions;

function asJson<Query>(read: (store: SqliteStoreImpl, query: Query) => object | null) {
  return (store: SqliteStoreImpl, query: Query) => {
    const answer = read(store, query);
    return answer && jsonBytes(answer);
  };
}
