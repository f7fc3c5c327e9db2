import { z } from "zod";
import { isObject } from "#text";

export type JsonSchema = Record<string, unknown>;

/**
 * JSON Schema (draft 7, nothing referenced) of what a model fills in: a field with a default is
 * optional. `strict` is the form for output channels that demand every field; the answer's nulls
 * then stand for absent fields and go through `stripNulls` before validation.
 */
export function toJsonSchema(schema: z.ZodType, { strict = false } = {}): JsonSchema {
  const { $schema: _, ...json } = z.toJSONSchema(schema, {
    target: "draft-7",
    io: "input",
    reused: "inline",
    override: ({ jsonSchema }) => {
      // Every integer would carry the bounds of safe integers: noise that each call pays for.
      if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum;
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
      // Some vendors refuse a request over this one word; the choices exclude each other anyway.
      if (jsonSchema.oneOf) {
        jsonSchema.anyOf = jsonSchema.oneOf;
        delete jsonSchema.oneOf;
      }
    },
  });
  return strict ? strictify(json) : json;
}

/** Makes every field required and an optional one nullable, in place. */
export function strictify(node: JsonSchema, optional = false): JsonSchema {
  delete node.default;
  if ("const" in node) {
    node.enum = [node.const];
    delete node.const;
  }
  if (node.type === "object" && node.properties) {
    const properties = node.properties as Record<string, JsonSchema>;
    const required = new Set(node.required as string[] | undefined);
    for (const [name, property] of Object.entries(properties)) {
      strictify(property, !required.has(name));
    }
    node.required = Object.keys(properties);
    node.additionalProperties = false;
  }
  if (node.type === "array" && node.items) {
    if (Array.isArray(node.items)) {
      const tuple = node.items as JsonSchema[];
      node.minItems = node.maxItems = tuple.length;
      node.items = tuple[0];
    }
    strictify(node.items as JsonSchema);
  }
  if (optional) {
    if (typeof node.type === "string") node.type = [node.type, "null"];
    if (Array.isArray(node.enum) && !node.enum.includes(null)) node.enum = [...node.enum, null];
  }
  return node;
}

/** A copy of a JSON value without the keys whose value is null; nulls in lists stay. */
export function stripNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stripNulls);
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, member]) => member !== null)
      .map(([key, member]) => [key, stripNulls(member)]),
  );
}
