import { useState } from "react";

interface QueryResult {
  data: unknown;
  error: Error | null;
  errorUpdateCount: number;
}

/** A query without data forgets its error whenever it asks again. This keeps the error until data arrives. */
export function useFailure({ data, error, errorUpdateCount }: QueryResult): Error | null {
  const [last, setLast] = useState(error);
  if (error && error !== last) setLast(error);
  return error ?? (data === undefined && errorUpdateCount > 0 ? last : null);
}
