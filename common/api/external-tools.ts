import { z } from "zod";
import { defineRoute, Ok } from "./route.ts";

/** The outside AI tools that the user can connect to the memory. */
export const ExternalClient = z.enum(["claude", "codex"]);
export type ExternalClient = z.infer<typeof ExternalClient>;

export const ExternalPermissions = z.object({
  read: z.boolean(),
  /** Submit text and follow what became of it. */
  ingest: z.boolean(),
  edit: z.boolean(),
});
export type ExternalPermissions = z.infer<typeof ExternalPermissions>;

/** The library that a connection belongs to. */
export const Binding = z.object({ profileId: z.string(), libraryId: z.string() });
export type Binding = z.infer<typeof Binding>;

export const Connection = Binding.extend({
  id: z.string(),
  client: ExternalClient,
  profileName: z.string(),
  permissions: ExternalPermissions,
  /** Paused while another profile is open; invalidated once its library was replaced or cleared. */
  status: z.enum(["active", "paused", "invalidated"]),
  /** The program wrote the connection into the client's configuration itself. */
  installed: z.boolean(),
});
export type Connection = z.infer<typeof Connection>;

/** Repeats the library as the window last saw it, so that nothing is granted on another one. */
const NewConnection = Binding.extend({
  client: ExternalClient,
  permissions: ExternalPermissions,
  generation: z.string(),
});

export const externalToolRoutes = {
  status: defineRoute({
    method: "GET",
    path: "/api/external-tools",
    response: z.object({
      /** Null while the listener has no port. */
      url: z.string().nullable(),
      library: Binding.extend({ name: z.string(), generation: z.string() }),
      connections: z.array(Connection),
    }),
  }),
  create: defineRoute({
    method: "POST",
    path: "/api/external-tools/connections",
    body: NewConnection,
    response: z.object({
      id: z.string(),
      /** Text for the client's own configuration. */
      config: z.string(),
      token: z.string().optional(),
      envVar: z.string().optional(),
    }),
  }),
  install: defineRoute({
    method: "POST",
    path: "/api/external-tools/connections/install",
    body: NewConnection,
    response: z.object({ id: z.string() }),
  }),
  permissions: defineRoute({
    method: "PATCH",
    path: "/api/external-tools/connections/:id",
    body: ExternalPermissions,
    response: Ok,
  }),
  revoke: defineRoute({
    method: "DELETE",
    path: "/api/external-tools/connections/:id",
    response: Ok,
  }),
};
