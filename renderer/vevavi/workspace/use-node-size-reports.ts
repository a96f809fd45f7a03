import type { NodeChangeset } from '@xyflow/react';
import { useCallback, useEffect, useRef } from 'react';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { VevaviNodeGeometryMeasurement } from '../../../shared/contracts/vevavi.js';
import { vevaviNodeGeometryKey } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { useActiveSession, useActiveVevavi } from '../../app/replica/use-workspace.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';

export const nodeGeometryReportDebounceMs = 120;
const leastMeasured = 24;

/** Tells the runtime how large the cards really are, so that it finds room for new ones between them. */
export function useNodeSizeReports(context: VevaviContext): (changes: NodeChangeset<ProjectedNode>) => void {
  const sessionId = useActiveSession(({ id }) => id);
  const { vevaviId, nodes } = useActiveVevavi((vevavi) => ({ vevaviId: vevavi.id, nodes: vevavi.nodes }));
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** What the runtime has taken for the open canvas, by node id. */
  const reported = useRef(new Map<string, string>());

  const schedule = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(async () => {
      const known = reported.current;
      const measurements = measuredNodes(context).filter((one) => known.get(one.nodeId) !== JSON.stringify(one));
      if (!measurements.length || !(await report(context, measurements))) return;
      for (const one of measurements) known.set(one.nodeId, JSON.stringify(one));
    }, nodeGeometryReportDebounceMs);
  }, [context]);

  useEffect(() => {
    // A canvas that is opened again is measured again.
    void vevaviId;
    reported.current = new Map();
    return () => clearTimeout(timer.current);
  }, [vevaviId]);

  // What a card holds may change while its size does not: the runtime asks for both.
  useEffect(() => {
    if (sessionId && nodes) schedule();
  }, [sessionId, nodes, schedule]);

  return useCallback(
    (changes) => {
      if (changes.getByType('dimensions').some(({ resizing }) => !resizing)) schedule();
    },
    [schedule],
  );
}

/** The sizes of the cards that were drawn. The graph view has sizes for the others too, but only expected ones. */
function measuredNodes({ conversation, flow }: VevaviContext): VevaviNodeGeometryMeasurement[] {
  const measured = (conversation?.nodes ?? []).flatMap((node) => {
    const shown = flow?.getInternalNode(node.id);
    const { width = 0, height = 0 } = shown?.measured ?? {};
    const isPossible = [width, height].every((side) => side >= leastMeasured && side <= commandLimits.measuredSize);
    if (node.kind === 'group' || !isPossible || shown?.handles || shown?.resizing) return [];
    return { nodeId: node.id, geometryKey: vevaviNodeGeometryKey(node), width, height };
  });
  return measured.sort((one, other) => (one.nodeId < other.nodeId ? -1 : 1));
}

/** Answers whether the runtime took them. If not, the next change reports again; until then it goes by its estimates. */
async function report(
  { conversation }: VevaviContext,
  measurements: VevaviNodeGeometryMeasurement[],
): Promise<boolean> {
  if (!conversation) return false;
  try {
    for (const chunk of inChunks(measurements, commandLimits.measurements)) {
      await invokeRuntimeCommand({
        type: 'vevavi.nodeGeometry.report',
        sessionId: conversation.id,
        measurements: chunk,
      });
    }
    return true;
  } catch {
    return false;
  }
}
