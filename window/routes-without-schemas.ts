import { Visitor, type ESTree, type Plugin } from "vite";

interface Change {
  start: number;
  end: number;
  text: string;
}

const SCHEMAS = ["query", "body", "response"];

/** What a route tells beside its method and path. */
function schemasOf({ callee, arguments: [route] }: ESTree.CallExpression): ESTree.Expression[] {
  if (callee.type !== "Identifier" || callee.name !== "defineRoute") return [];
  if (route?.type !== "ObjectExpression") return [];
  return route.properties.flatMap((field) => {
    if (field.type !== "Property" || field.key.type !== "Identifier") return [];
    return SCHEMAS.includes(field.key.name) ? [field.value] : [];
  });
}

/** Lets the bundler leave a constant out when nothing uses it, although a call makes its value. */
function markPure({ start, end }: ESTree.Expression): Change[] {
  return [
    { start, end: start, text: "/* @__PURE__ */ (() => " },
    { start: end, end, text: ")()" },
  ];
}

/**
 * Only the host checks what is asked and answered: the page needs a route's method and path alone. Building
 * all the schemas would hold up its first screen.
 */
export const routesWithoutSchemas: Plugin = {
  name: "routes-without-schemas",
  apply: "build",
  transform: {
    order: "post",
    filter: { id: /\/common\/.*\.ts$/ },
    handler(code) {
      const changes: Change[] = [];
      const program = this.parse(code);
      new Visitor({
        CallExpression(call) {
          for (const { start, end } of schemasOf(call))
            changes.push({ start, end, text: "undefined" });
        },
      }).visit(program);
      for (const statement of program.body) {
        const definition = "declaration" in statement ? statement.declaration : statement;
        if (definition?.type !== "VariableDeclaration") continue;
        for (const { init } of definition.declarations)
          if (init?.type === "CallExpression") changes.push(...markPure(init));
      }
      for (const { start, end, text } of changes.toSorted((a, b) => b.start - a.start))
        code = code.slice(0, start) + text + code.slice(end);
      return { code, map: null };
    },
  },
};
