import { z } from "zod";

/**
 * One route, defined once for both ends: the server binds it to its handler and checks query and body; a
 * client uses method and path. Answers are checked only when they come from the maker's backend. The built
 * page leaves all schemas of a route out, so nothing in window/ may read them.
 */
export interface RouteDefinition {
  method: "GET" | "POST" | "PATCH" | "DELETE";
  /** Begins with "/api/"; a segment ":name" takes any one segment. */
  path: `/api/${string}`;
  /** Values travel as text, so numbers are converted first. */
  query?: z.ZodObject;
  body?: z.ZodType;
  response: z.ZodType;
  /** Needs no authenticated user. */
  public?: boolean;
  /** It begins work that goes on after its answer, and that a backup or another library must not cut off. */
  beginsWork?: true;
}

export function defineRoute<const Route extends RouteDefinition>(route: Route): Route {
  return route;
}

/** The names of a path's parameters. */
export type PathParameter<Path extends string> =
  Path extends `${string}:${infer Name}/${infer Rest}`
    ? Name | PathParameter<`/${Rest}`>
    : Path extends `${string}:${infer Name}`
      ? Name
      : never;

/** The path with each ":name" filled in. */
export function buildPath(path: string, params: Record<string, string | undefined> = {}): string {
  return path.replaceAll(/:([A-Za-z_]+)/g, (_, name: string) => {
    const value = params[name];
    if (value === undefined) throw new Error(`缺少路径参数 :${name}(${path})`);
    return encodeURIComponent(value);
  });
}

type Given<Schema> = Schema extends z.ZodType ? z.input<Schema> : undefined;
type Checked<Schema> = Schema extends z.ZodType ? z.output<Schema> : undefined;

/** What a caller sends, and what the handler gets of it, defaults filled in. */
export type QueryOf<Route extends RouteDefinition> = Given<Route["query"]>;
export type BodyOf<Route extends RouteDefinition> = Given<Route["body"]>;
export type CheckedQuery<Route extends RouteDefinition> = Checked<Route["query"]>;
export type CheckedBody<Route extends RouteDefinition> = Checked<Route["body"]>;
export type AnswerOf<Route extends RouteDefinition> = z.output<Route["response"]>;

/** A whole number in a query. */
export function queryInt(min: number, max: number) {
  return z.coerce.number<number>().int().min(min).max(max);
}

/** Asks for a page of a list, newest first; `before` is the `nextCursor` of the page before. */
export const Cursor = z.object({
  limit: queryInt(1, 200).default(50),
  before: z.string().optional(),
});

/** A page of a list; without `nextCursor` it is the last. */
export function paged<Item extends z.ZodType>(item: Item) {
  return z.object({
    items: z.array(item),
    nextCursor: z.string().nullable().default(null),
    total: z.int().optional(),
  });
}

export const Ok = z.object({ ok: z.literal(true) });
export type Ok = z.infer<typeof Ok>;

/** What every refusal and failure says; the server always sends a `code`. */
export const ErrorBody = z.object({
  error: z.string(),
  code: z.string().optional(),
  details: z.unknown().optional(),
});
export type ErrorBody = z.infer<typeof ErrorBody>;
