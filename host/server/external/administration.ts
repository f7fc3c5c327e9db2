import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { externalToolRoutes, type CheckedBody, type ExternalClient } from "#api";
import { messages } from "#language";
import {
  bearerToken,
  checkLocalToken,
  LOCAL_USER_ID,
  type RequestState,
} from "../authentication.ts";
import type { RequestHandler } from "../gate.ts";
import { errorAnswer, notFound, routeNotFound } from "../http-error.ts";
import { mount } from "../mount.ts";
import { newToken, type Grant, type Grants } from "./grants.ts";
import {
  ExternalToolInstallError,
  type ExternalConnection,
  type InstallExternalTool,
} from "./installer.ts";
import { externalMessages } from "./messages.ts";
import { generationOf, statusOf, type OpenLibrary } from "./open-library.ts";
import { refusal } from "./refusals.ts";

type Wish = CheckedBody<typeof externalToolRoutes.create>;

interface Administered {
  grants: Grants;
  library: OpenLibrary;
  /** The address that clients connect to; null while nothing listens there. */
  url: () => string | null;
  install: InstallExternalTool | undefined;
}

const serverName = (id: string) => `kestrilon-${id.slice(0, 8)}`;

/** The routes by which the user connects clients to the open library, and takes that back. */
export function administration({ grants, library, url, install }: Administered): RequestHandler {
  const app = new Hono<RequestState>();
  const installing = new Set<ExternalClient>();

  function refuseWhileInstalling(client: ExternalClient): void {
    if (installing.has(client)) throw refusal("busy");
  }

  /** The endpoint, and the grant that the client has here already, if only from a failed installation. */
  function checkWish(wish: Wish): { endpoint: string; existing: Grant | undefined } {
    const endpoint = url();
    if (!endpoint) throw refusal("unavailable");
    refuseWhileInstalling(wish.client);
    if (statusOf(wish, library) !== "active") throw refusal("changed");
    const existing = grants
      .list()
      .find((grant) => grant.client === wish.client && statusOf(grant, library) === "active");
    return { endpoint, existing };
  }

  // Only the bearer's header counts: an address with the token in it must not be able to grant anything.
  app.use(async (c, next) => {
    if (checkLocalToken(bearerToken(c.req.header("authorization"))) !== "ok") {
      const error = messages(externalMessages).unauthorized;
      return errorAnswer(401, { error, code: "unauthorized" });
    }
    c.set("userId", LOCAL_USER_ID);
    return next();
  });
  app.notFound(({ req }) => routeNotFound(req));

  mount(app, externalToolRoutes.status, ({ store }) => {
    const { profileId } = library;
    const nameOf = (id: string) => library.profileName(id) ?? id;
    const { libraryId } = store;
    return {
      url: url(),
      library: { profileId, name: nameOf(profileId), libraryId, generation: generationOf(store) },
      connections: grants
        .list()
        .filter(({ digest }) => digest !== null)
        .map((grant) => ({
          id: grant.id,
          client: grant.client,
          permissions: grant.permissions,
          profileId: grant.profileId,
          libraryId: grant.libraryId,
          profileName: nameOf(grant.profileId),
          status: statusOf(grant, library),
          installed: grant.installed === true,
        })),
    };
  });

  mount(app, externalToolRoutes.create, ({ body }) => {
    const { endpoint, existing } = checkWish(body);
    if (existing?.digest) throw refusal("duplicate");
    const id = existing?.id ?? randomUUID();
    const { token, digest } = newToken();
    grants.put({ ...body, id, digest });
    const connection = { client: body.client, name: serverName(id), url: endpoint, token };
    return { id, ...configurationByHand(id, connection) };
  });

  mount(app, externalToolRoutes.install, async ({ body }) => {
    if (!install) throw refusal("unavailable");
    const { endpoint, existing } = checkWish(body);
    if (existing?.installed) return { id: existing.id };

    // A connection made by hand keeps its token until the client has the new one.
    const id = existing?.id ?? randomUUID();
    const pending: Grant = existing?.digest ? existing : { ...body, id, digest: null };
    const { token, digest } = newToken();
    const { client } = body;
    installing.add(client);
    try {
      grants.put(pending);
      await install({ client, name: serverName(id), url: endpoint, token });
      if (grants.withId(id)) {
        grants.put({ ...pending, digest, installed: true });
        return { id };
      }
    } catch (error) {
      const isKnown = error instanceof ExternalToolInstallError;
      throw refusal(isKnown ? error.code : "external_install_failed");
    } finally {
      installing.delete(client);
    }
    throw refusal("changed");
  });

  mount(app, externalToolRoutes.permissions, ({ params, body }) => {
    const grant = grants.withId(params.id);
    if (!grant?.digest) {
      throw notFound(messages(externalMessages).invalidated, "external_grant_invalidated");
    }
    refuseWhileInstalling(grant.client);
    grants.put({ ...grant, permissions: body });
    return { ok: true };
  });

  mount(app, externalToolRoutes.revoke, ({ params }) => {
    const revoked = grants.withId(params.id);
    if (revoked) refuseWhileInstalling(revoked.client);
    grants.remove((grant) => grant === revoked);
    return { ok: true };
  });

  return (request) => app.fetch(request);
}

/** What the user copies into the client. */
function configurationByHand(id: string, { client, name, url, token }: ExternalConnection) {
  if (client === "claude") {
    const header = `--header "Authorization: Bearer ${token}"`;
    return { config: `claude mcp add --scope user --transport http ${name} ${url} ${header}` };
  }
  const envVar = `KESTRILON_MCP_${id.slice(0, 8).toUpperCase()}`;
  const config = `[mcp_servers.${name}]\nurl = "${url}"\nbearer_token_env_var = "${envVar}"`;
  return { config, token, envVar };
}
