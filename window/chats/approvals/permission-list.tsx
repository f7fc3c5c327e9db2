import type { RequestedPermissions } from "#harness";
import { permissionLines } from "./approval-view.ts";

export function PermissionList({ permissions }: { permissions: RequestedPermissions | undefined }) {
  const lines = permissionLines(permissions);
  if (!lines.length) return null;
  return (
    <ul className="space-y-0.5 text-[12px] wrap-anywhere text-warning">
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}
