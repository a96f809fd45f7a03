/*
 * Reads the state of one canvas from SQLite and maps the rows to contract objects, without writing
 * anything. The canvas row comes first, and a missing one ends the read; nodes, trash and edges
 * then follow in queries of their own. Every query passes through `#read`, which binds the canvas
 * id as its single parameter, so all other conditions are fixed text put together in this class.
 */
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import {
  mapVevaviEdge,
  mapVevaviNode,
  mapVevaviSummary,
  type SQLiteRow,
} from '../../../infrastructure/sqlite/record-mappers.js';
import type { StoredVevaviState, VevaviStateReadRepository } from '../ports/vevavi-state-read-repository.js';
import { nodeKind } from './vevavi-node-rows.js';

/**
 * Starts with AND, so it can only follow another condition.
 */
const onlyContent = "AND kind NOT IN ('group', 'operation')";

export class SQLiteVevaviStateReadRepository implements VevaviStateReadRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * The flag filters nodes, trash and the node count, but not the edges: one of them may end at an
   * operation that `nodes` lacks. `allNodes` therefore lists id and kind of all active nodes
   * either way.
   */
  getVevavi(vevaviId: string, includeStructureNodes = false): StoredVevaviState | undefined {
    const filter = includeStructureNodes ? '' : onlyContent;
    const [vevavi] = this.#read(
      `SELECT *,
         (SELECT COUNT(*) FROM sessions WHERE vevavi_id = canvases.id) AS session_count,
         (SELECT COUNT(*) FROM vevavi_nodes WHERE vevavi_id = canvases.id AND trashed_at IS NULL ${filter})
           AS node_count,
         (SELECT id FROM sessions WHERE vevavi_id = canvases.id ORDER BY updated_at DESC LIMIT 1) AS latest_session_id
       FROM canvases WHERE id = ?`,
      vevaviId,
    );
    if (!vevavi) return undefined;
    const nodes = this.#nodes(vevaviId, `trashed_at IS NULL ${filter} ORDER BY rowid`);
    // Without a session the subquery gives null, the `&&` gives false, and spreading false adds no
    // member.
    return {
      summary: mapVevaviSummary(vevavi),
      documentRevision: Number(vevavi.document_revision),
      ...(typeof vevavi.latest_session_id === 'string' && { latestSessionId: vevavi.latest_session_id }),
      nodes,
      trash: this.#nodes(vevaviId, `trashed_at IS NOT NULL ${filter} ORDER BY trashed_at DESC`),
      allNodes: includeStructureNodes ? nodes.map(({ id, kind }) => ({ id, kind })) : this.#activeNodeKinds(vevaviId),
      edges: this.#read(
        `SELECT edge.* FROM vevavi_edges edge
         JOIN vevavi_nodes source ON source.id = edge.source AND source.trashed_at IS NULL
         JOIN vevavi_nodes target ON target.id = edge.target AND target.trashed_at IS NULL
         WHERE edge.vevavi_id = ? ORDER BY edge.rowid`,
        vevaviId,
      ).map(mapVevaviEdge),
    };
  }

  /**
   * Several runs can belong to one node, hence DISTINCT. A run whose node lies on another canvas
   * than its session is left out by the join.
   */
  activeAgentNodeIds(vevaviId: string): string[] {
    return this.#read(
      `SELECT DISTINCT node.id FROM agent_runs run
       JOIN sessions session ON session.id = run.session_id
       JOIN vevavi_nodes node ON node.id = run.node_id AND node.vevavi_id = session.vevavi_id
       WHERE session.vevavi_id = ? AND run.kernel = 'pi' AND run.status = 'running' AND node.trashed_at IS NULL
       ORDER BY node.id`,
      vevaviId,
    ).map((row) => String(row.id));
  }

  #nodes(vevaviId: string, condition: string): VevaviNode[] {
    return this.#read(`SELECT * FROM vevavi_nodes WHERE vevavi_id = ? AND ${condition}`, vevaviId).map(mapVevaviNode);
  }

  /**
   * Reads two columns only, so no node data has to be parsed. The order is not defined.
   */
  #activeNodeKinds(vevaviId: string): StoredVevaviState['allNodes'] {
    return this.#read('SELECT id, kind FROM vevavi_nodes WHERE vevavi_id = ? AND trashed_at IS NULL', vevaviId).map(
      (row) => ({ id: String(row.id), kind: nodeKind(row) }),
    );
  }

  /**
   * The SQL must contain exactly one placeholder, for the canvas id.
   */
  #read(sql: string, vevaviId: string): SQLiteRow[] {
    return this.#database.prepare<[string], SQLiteRow>(sql).all(vevaviId);
  }
}
