/** One rule of the organization about local MCP servers. The name "*" stands in deny lists only. */
export type McpServerRule =
  { name: string } | { url: string } | { command: readonly string[]; env?: readonly string[] };
