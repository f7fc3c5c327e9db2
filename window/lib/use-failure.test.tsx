import { QueryClient, useQuery } from "@tanstack/react-query";
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { useFailure } from "./use-failure.ts";

test("a failure stays while its query asks again, and goes with the first data", async () => {
  const client = new QueryClient();
  let answer = Promise.withResolvers<string>();
  const { result } = renderHook(() => {
    const query = useQuery(
      { queryKey: ["list"], queryFn: () => answer.promise, retry: false },
      client,
    );
    return { isFetching: query.isFetching, failure: useFailure(query) };
  });
  const failure = new Error("damaged");
  answer.reject(failure);
  await waitFor(() => expect(result.current).toEqual({ isFetching: false, failure }));

  answer = Promise.withResolvers();
  act(() => void client.refetchQueries());
  await waitFor(() => expect(result.current).toEqual({ isFetching: true, failure }));
  answer.resolve("rows");
  await waitFor(() => expect(result.current).toEqual({ isFetching: false, failure: null }));
});
