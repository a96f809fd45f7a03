import { existsSync, statSync } from 'node:fs';
import { basename, parse } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision, VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { isNodeText, isTextFileName } from '../../../shared/files/node-text-files.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { DomainError } from '../../kernel/domain-error.js';
import { replaceFile } from '../../project-folder/atomic-files.js';
import { writeFlushedText } from '../../project-folder/copy-content.js';
import { resolveProjectPath, resolveVevaviPath } from '../../project-folder/project-paths.js';
import { readTextFile } from '../../project-folder/read-text-file.js';
import { changedVevaviNodeUpserts } from '../vevavi/application/changed-vevavi-node-upserts.js';
import { textFileContent, titledText } from '../vevavi/application/created-node-data.js';
import type { MutateVevavi } from '../vevavi/application/vevavi-mutation-coordinator.js';
import type { VevaviDocumentNode, VevaviMutationPlan } from '../vevavi/domain/vevavi-document.js';
import { isTitledByText, titleForNodeText } from '../vevavi/domain/vevavi-node-text.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { isNamedAfter, itemFilePath, textFilePath } from './node-file-name.js';
import { replaceNodeFile } from './replace-node-file.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';
import type { VevaviNodeRevisionMaterializationService } from './vevavi-node-revision-materialization-service.js';

export interface VevaviNodeRevisionSwitchResult {
  nodeId: string;
  revisionId: string;
  revisionNumber: number;
}

export interface VevaviNodeCurrentRevisionServiceDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  nodeRevisions: Pick<NodeRevisionRepository, 'find'>;
  keeper: VevaviContentKeeper;
  materialization: VevaviNodeRevisionMaterializationService;
  host: Pick<VevaviHost, 'getVevaviId' | 'vevaviWorkspace' | 'copy'>;
}

/** Gives a card back what it held before. */
export class VevaviNodeCurrentRevisionService {
  readonly #deps: VevaviNodeCurrentRevisionServiceDependencies;

  constructor(deps: VevaviNodeCurrentRevisionServiceDependencies) {
    this.#deps = deps;
  }

  setCurrent({
    sessionId,
    nodeId,
    revisionId,
    undoneTitle,
  }: {
    sessionId: string;
    nodeId: string;
    revisionId: string;
    /** What the card was called then. For undo and redo, which keep their own steps. */
    undoneTitle?: string;
  }): VevaviNodeRevisionSwitchResult {
    const { documents, nodeRevisions, materialization, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const workspace = host.vevaviWorkspace(vevaviId);
    if (!workspace) throw new DomainError('project_folder_unavailable', 'Project working directory is unavailable');
    const node = documents.findDocumentNode(vevaviId, nodeId);
    if (!(node?.filePath || node?.data.draft) || node.trashedAt)
      throw new Error('Node has no file content that can switch revisions');
    const revision = nodeRevisions.find(nodeId, revisionId);
    if (!revision) throw new Error('Revision does not exist');
    // Whoever chooses what the card has already wants its deleted file back.
    const isLost =
      node.currentRevisionId === revisionId && !existsSync(resolveVevaviPath(workspace.vevaviRoot, node.filePath!));
    mutateVevavi<VevaviMutationPlan>({
      vevaviId,
      read: () => ({ nodes: [node] }),
      plan: (document) => (isLost ? document.revise() : document.selectNodeRevision(nodeId, revisionId)),
      reason:
        undoneTitle === undefined ? host.copy('vevavi.reason.switchRevision', { version: revision.number }) : undefined,
      write: (_plan, { fileJournal: journal }) => {
        const item = materialization.vevaviItem(sessionId, revision);
        if (!item && revision.contentKind && revision.contentKind !== 'text') {
          throw new Error('Media Revision is missing a restorable Artifact descriptor');
        }
        const content = materialization.contentOf(sessionId, workspace, revision);
        this.#write({ workspace, node, revision, item, content, journal, undoneTitle });
        return changedVevaviNodeUpserts(documents, vevaviId, [nodeId]);
      },
    });
    return { nodeId, revisionId, revisionNumber: revision.number };
  }

  /** A copy of a text that the card's file has held. Nothing when it is lost. */
  findText(vevaviId: string, nodeId: string, revisionId: string): string | undefined {
    const { nodeRevisions, materialization, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    const revision = nodeRevisions.find(nodeId, revisionId);
    return workspace && revision && materialization.findText(workspace, revision);
  }

  /** Makes such a copy anew that was deleted. `data` is the card as it was then. */
  rebuildText(vevaviId: string, nodeId: string, revisionId: string, data: VevaviNodeData): void {
    const { nodeRevisions, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    const { availability, locator, contentHash } = nodeRevisions.find(nodeId, revisionId) ?? {};
    if (!workspace || availability !== 'managed' || !locator) return;
    const { description } = data;
    if (typeof description !== 'string') return;
    const texts = [textFileContent(data), textFileContent({ ...data, contentKind: 'text' }), description];
    const text = texts.find((candidate) => sha256Hex(candidate) === contentHash);
    if (text === undefined) return;
    replaceFile(resolveProjectPath(workspace.projectRoot, locator), (path) => writeFlushedText(path, text));
  }

  /** Keeps the content of a card's file before that goes. `file` is where it lies now. */
  keepContent(vevaviId: string, nodeId: string, file: string): void {
    const { documents, keeper, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    const node = documents.findDocumentNode(vevaviId, nodeId);
    if (workspace && node) keeper.preserveCurrentWorkspaceRevision(workspace, node, file);
  }

  #write({ workspace, node, revision, item, content, journal, undoneTitle }: RevisionSwitch): void {
    const { documents, keeper, host } = this.#deps;
    const folder = { documents, workspace, journal };
    const isText = !item || revision.contentKind === 'text';
    const data =
      undoneTitle === undefined
        ? withGivenTitle({ ...node, data: this.#withoutMadePrompt(node) })
        : { ...node.data, title: undoneTitle, givenTitle: undoneTitle };
    const shown = item
      ? shownItem(data, revision, item, content.source, host.copy('asset.workspaceFileDescription'))
      : this.#shownText(data, { workspace, revision }, readTextFile(content.source));
    // Texts keep the names of their files.
    const named = item && isTextFileName(item.name) ? node : { ...node, ...shown };
    const filePath = isText ? textFilePath(folder, node) : itemFilePath(folder, named, item, node.data.title);
    const fileMtimeMs = replaceNodeFile(keeper, {
      workspace,
      node,
      filePath,
      ...content,
      journal,
      revision: { id: revision.id, isNew: false },
    });
    documents.switchCurrentRevision(workspace.vevaviId, node.id, {
      revisionId: revision.id,
      filePath,
      fileMtimeMs,
      ...shown,
    });
  }

  /** Words from which a version was made belong to that, and the chosen one has its own. Others are still to be sent. */
  #withoutMadePrompt({ id, data }: VevaviDocumentNode): VevaviNodeData {
    const { prompt, nextGeneration, ...others } = data;
    const revisions = (data.items?.length && this.#deps.documents.listNodeRevisions([id]).get(id)) || [];
    return revisions.some(({ recipe }) => isMadeFrom(recipe, prompt)) ? others : data;
  }

  /** The card with a text. Only where the title stands above it, the next text gets one, too. */
  #shownText(
    { draft, items, previewUrl, localPath, contentKind, ...kept }: VevaviNodeData,
    { workspace, revision }: Pick<RevisionSwitch, 'workspace' | 'revision'>,
    content: string,
  ): ShownRevision {
    const titled = this.#isTextAlone(workspace, revision) ? undefined : titledText(content);
    // Who edits a text that came alone leaves it so. Only the present title can be told from a heading there.
    if (titled && (titled.title === kept.title || !this.#hasTextAloneBefore(workspace, revision))) {
      const title = isTitledByText(kept) ? titled.title : kept.title;
      return { kind: 'instruction', data: { ...kept, title, description: titled.text } };
    }
    const title = titleForNodeText(content, kept);
    return { kind: 'instruction', data: { ...kept, title, description: content, contentKind: 'text' } };
  }

  #hasTextAloneBefore(workspace: VevaviWorkspace, { nodeId, number: last }: NodeRevision): boolean {
    const revisions = this.#deps.documents.listNodeRevisions([nodeId]).get(nodeId) ?? [];
    return revisions.some((revision) => revision.number < last && this.#isTextAlone(workspace, revision));
  }

  /** Whether the file came without the title of its card: the agent and other programs write only what they have to say. */
  #isTextAlone(workspace: VevaviWorkspace, revision: NodeRevision): boolean {
    const { contentKind, origin, recipe, locator } = revision;
    if (contentKind !== 'text') return true;
    if (origin === 'external') return !(isRecord(recipe) && recipe.isTitled);
    if (!isRecord(recipe)) return false;
    if (Object.keys(recipe).length > 0) return recipe.output === 'text';
    // How it was made cannot be read any more, but new files are called after the title that stands in them.
    const copy = this.#deps.materialization.findText(workspace, revision);
    const titled = copy && titledText(readTextFile(copy));
    return !titled || !isNamedAfter(basename(locator!), titled.title);
  }
}

interface RevisionSwitch {
  workspace: VevaviWorkspace;
  node: VevaviDocumentNode;
  revision: NodeRevision;
  item: ArtifactItem | undefined;
  content: { source: string; contentHash: string };
  journal: VevaviFileJournal;
  undoneTitle: string | undefined;
}

function isMadeFrom(recipe: unknown, prompt: string | undefined): boolean {
  const parameters = isRecord(recipe) && recipe.parameters;
  if (!prompt || !isRecord(parameters)) return false;
  const { args, writtenPrompt } = parameters;
  return writtenPrompt === prompt || (Array.isArray(args) && args[args.indexOf('--prompt') + 1] === prompt);
}

type ShownRevision = Pick<VevaviDocumentNode, 'kind' | 'data'>;

/** Notes a title that is not from the text while that can be seen: another text may begin with the same words. */
function withGivenTitle({ data, filePath = '' }: VevaviDocumentNode): VevaviNodeData {
  return isTextFileName(filePath) && !isTitledByText(data) ? { ...data, givenTitle: data.title } : data;
}

/** The card with a file. */
function shownItem(
  { draft, items, previewUrl, localPath, description, ...data }: VevaviNodeData,
  { contentKind }: NodeRevision,
  item: ArtifactItem,
  source: string,
  fileDescription: string,
): ShownRevision {
  // A text from outside has an item too, and its card shows what is in the file.
  const { size } = statSync(source);
  // The name of an item may have been cut, and the ending with it.
  const isText = [item.name, source].some((name) => isNodeText(name, size));
  const fileText = isText ? readTextFile(source) : fileDescription;
  const text = item.kind === 'file' ? fileText : description;
  const shown = { ...data, items, description };
  return {
    // The scan of the folder gives its files the same kinds.
    kind: item.kind === 'file' ? 'instruction' : 'artifact',
    data: {
      ...data,
      // The file of a text is called after its card.
      title: (item.kind === 'file' && isText && titleForNodeText(fileText, shown)) || titleWith(item, shown),
      ...(!isLikelyBinaryDescription(text) && { description: text }),
      items: [item],
      contentKind: (contentKind as VevaviNodeData['contentKind']) ?? item.kind,
    },
  };
}

/** A title that names the file, with or without its ending, names the new one. Any other somebody has given to the card. */
function titleWith(item: ArtifactItem, { title, givenTitle, items = [] }: VevaviNodeData): string {
  if (title && title === givenTitle) return title;
  const stemOf = ({ name }: ArtifactItem) => parse(name).name;
  if (items.some((shown) => title === stemOf(shown))) return stemOf(item);
  return title && items.every(({ name }) => name !== title) ? title : item.name;
}

const sampleLength = 4096;

/** Knows descriptions of older builds, which took the bytes of a picture for text. */
function isLikelyBinaryDescription(text = ''): boolean {
  const sample = text.slice(0, sampleLength);
  if (/^RIFF.{4}WEBP/s.test(sample)) return true;
  const suspicious = sample.match(/[\uFFFD\0-\x08\x0B\x0C\x0E-\x1F]/g)?.length ?? 0;
  return suspicious >= Math.max(2, Math.ceil(sample.length * 0.05));
}
