import type { MiddlewareHandler } from "hono";
import type { ErrorBody } from "#api";
import { config } from "#configuration";
import { messages } from "#language";
import { isSameSecret } from "#requests";
import { errorAnswer } from "./http-error.ts";
import { routeMessages } from "./messages.ts";

/** The one user whom the server serves. */
export const LOCAL_USER_ID = "local";

/** What the routes know of a request that has been let in. */
export type RequestState = { Variables: { userId?: string } };

export type TokenVerdict = "ok" | "missing_token" | "invalid_token";

export function bearerToken(header: string | null | undefined): string | null {
  return /^bearer\s+(.*)$/is.exec(header ?? "")?.[1]?.trim() || null;
}

/** Compares with the token of this run of the program. */
export function checkLocalToken(given: string | null | undefined): TokenVerdict {
  if (!given) return "missing_token";
  return isSameSecret(given, config.KESTRILON_LOCAL_TOKEN) ? "ok" : "invalid_token";
}

/** What a request without a right token is told. */
export function tokenErrorBody(verdict: Exclude<TokenVerdict, "ok">): ErrorBody {
  const { missingToken, invalidToken } = messages(routeMessages);
  const error = verdict === "missing_token" ? missingToken : invalidToken;
  return { error, code: verdict };
}

/** The token in a header, else in the address, which is for images and media: they can't send headers. */
export function carriedToken({ headers, url }: Request): string | null {
  return (
    bearerToken(headers.get("authorization")) ||
    headers.get("x-kestrilon-token") ||
    new URL(url).searchParams.get("token")
  );
}

/** Lets in who has the token. */
export const requireAuth: MiddlewareHandler<RequestState> = async (c, next) => {
  const verdict = checkLocalToken(carriedToken(c.req.raw));
  if (verdict !== "ok") return errorAnswer(401, tokenErrorBody(verdict));
  c.set("userId", LOCAL_USER_ID);
  return next();
};
