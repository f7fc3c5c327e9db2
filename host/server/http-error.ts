import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { ErrorBody } from "#api";
import { DamagedFileError, diskFullText } from "#disk";
import { messages } from "#language";
import { ManagementRefusal } from "#managing";
import { SchemaIncompatibleError } from "#store";
import { ReadingEndedError } from "#threads";
import { routeMessages } from "./messages.ts";

/** An expected refusal: its message is for the user, its code for programs. */
export class HttpError extends Error {
  override readonly name = "HttpError";
  readonly status: ContentfulStatusCode;
  readonly code: string;
  readonly details: unknown;

  constructor(status: ContentfulStatusCode, message: string, code: string, details?: unknown) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

export function badRequest(message: string, details?: unknown, code = "bad_request"): HttpError {
  return new HttpError(400, message, code, details);
}

export function notFound(message?: string, code = "not_found"): HttpError {
  return new HttpError(404, message ?? messages(routeMessages).notFound, code);
}

export function conflict(message: string, details?: unknown, code = "conflict"): HttpError {
  return new HttpError(409, message, code, details);
}

export function errorAnswer(status: number, body: ErrorBody): Response {
  return Response.json(body, { status });
}

export function routeNotFound({ method, path }: { method: string; path: string }): Response {
  const error = messages(routeMessages).routeNotFound(method, path);
  return errorAnswer(404, { error, code: "not_found" });
}

/** The answer to a failure. What nobody expected is logged under `label` and told to nobody. */
export function errorResponse(error: unknown, label: string): Response {
  const text = messages(routeMessages);
  if (error instanceof HttpError) {
    const { status, message, code, details } = error;
    return errorAnswer(status, { error: message, code, details });
  }
  if (error instanceof ManagementRefusal) {
    return errorAnswer(400, { error: error.message, code: "bad_request" });
  }
  if (error instanceof SchemaIncompatibleError) {
    const { code, message, found, expected } = error;
    return errorAnswer(409, {
      error: code === "library_newer" ? message : text.schemaIncompatible,
      code,
      details: { found, expected },
    });
  }
  if (error instanceof ReadingEndedError) {
    return errorAnswer(409, { error: text.libraryChanged, code: "library_changed" });
  }
  if (error instanceof DamagedFileError) {
    return errorAnswer(500, { error: error.message, code: "file_damaged" });
  }
  console.error(`[${label}]`, error);
  const diskFull = diskFullText(error);
  if (diskFull) return errorAnswer(507, { error: diskFull, code: "disk_full" });
  return errorAnswer(500, { error: text.internal, code: "internal" });
}
