import type { ApprovalNotice, ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { directImageModels } from '../../../shared/generation/direct-image-models.js';
import { directVideoModels } from '../../../shared/generation/direct-video-models.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { approvalMessages } from './approval-messages.js';

export interface ApprovalPresentation {
  title: string;
  summary: string;
  /** What "always" means here. */
  sessionGrantLabel?: string;
}

const capabilityLabels: Readonly<Record<string, MessageKey>> = {
  'system.shell.exec': 'agent.approval.shell',
  'ambrel.cli.execute': 'agent.approval.power',
  'browser.interact': 'agent.approval.web',
  'asset.catalog.collect': 'agent.approval.favorite',
};

/** What is at stake, in a few words. */
export function approvalCapabilityLabel(
  { capability, notice }: Pick<ApprovalRequest, 'capability' | 'notice'>,
  locale: AppLocale,
): string {
  const costsNothing = notice?.kind === 'ambrelCli.generate' && notice.isPaid;
  const known = !costsNothing && Object.hasOwn(capabilityLabels, capability) ? capabilityLabels[capability] : undefined;
  return translate(locale, known ?? 'agent.approval.default');
}

/** The runtime words its requests in English; those that say what they are about are worded here. */
export function approvalPresentation(approval: ApprovalRequest, t: Translate): ApprovalPresentation {
  const { notice, sessionGrant, title, summary } = approval;
  if (!notice) return { title, summary, ...(sessionGrant && { sessionGrantLabel: sessionGrant.label }) };
  const { sessionGrantLabel, ...texts } = noticeTexts(onOneLineEach(notice), t);
  return sessionGrant && sessionGrantLabel ? { ...texts, sessionGrantLabel } : texts;
}

/**
 * The words of a page, a file or the agent within ours: none may begin a line that looks like one of ours, nor end the marks
 * around them. Paths stay as they are.
 */
function onOneLineEach(notice: ApprovalNotice): ApprovalNotice {
  return JSON.parse(JSON.stringify(notice), (key, value) => {
    if (typeof value !== 'string') return value;
    const line = value.replace(/\s+/g, ' ');
    return quotedMembers.includes(key) ? line.replace(/[“”]/g, '"') : line;
  });
}

const quotedMembers = ['title', 'name', 'target', 'commandPrefix'];

/** `kling:Kling_3_0` is Kling 3.0. */
function modelName(route: string): string {
  const model = [...directImageModels, ...directVideoModels].find(
    ({ command, modelValue }) => route === (modelValue ? `${command}:${modelValue}` : command),
  );
  return model?.label ?? route;
}

const longestReason = 160;
const shortened = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text);

function noticeTexts(notice: ApprovalNotice, t: Translate): ApprovalPresentation {
  switch (notice.kind) {
    case 'ambrelCli.generate':
      if (notice.isPaid) {
        return { title: t('approval.ambrelCli.fetch.title'), summary: t('approval.vevaviDirect.fetch.summary') };
      }
      return {
        title: notice.title
          ? t('approval.ambrelCli.generate.named', { title: notice.title })
          : t('approval.ambrelCli.generate.title'),
        summary: [
          t('approval.ambrelCli.generate.summary', {
            model: [modelName(notice.modelRoute), ...(notice.settings ?? [])].join(' · '),
          }),
          priceText(notice, t),
          notice.mayCostTwice && t('directGeneration.mayCostTwice'),
          notice.remaining && t('approval.ambrelCli.generate.remaining', { count: notice.remaining }),
        ]
          .filter(Boolean)
          .join('\n'),
        sessionGrantLabel: t(
          notice.mediaType
            ? `approval.ambrelCli.generate.allowSession.${notice.mediaType}`
            : 'approval.ambrelCli.generate.allowSession',
        ),
      };
    case 'vevaviDirect.generate': {
      const media = notice.mediaType === 'video' ? 'Video' : 'Image';
      const values = { model: notice.modelLabel, count: notice.batch };
      if (notice.isPaid) {
        return {
          title: t('approval.vevaviDirect.fetch.title', values),
          summary: t('approval.vevaviDirect.fetch.summary'),
        };
      }
      return {
        title: t(`approval.vevaviDirect.generate.title${media}`, values),
        summary: [t(`approval.vevaviDirect.generate.summary${media}`, values), priceText(notice, t)]
          .filter(Boolean)
          .join('\n'),
        sessionGrantLabel: t(`approval.vevaviDirect.generate.allowSession.${notice.mediaType}`),
      };
    }
    case 'browser.interaction':
      return {
        title: t('approval.browser.title'),
        summary: t('approval.browser.summary', { origin: notice.origin, action: browserAction(notice, t) }),
        sessionGrantLabel: browserGrant(notice, t),
      };
    case 'filesystem.external':
      return {
        title: t(`approval.filesystem.${notice.access}.title`),
        summary: t(`approval.filesystem.${notice.access}.summary`, { path: notice.path }),
        sessionGrantLabel: t(`approval.filesystem.${notice.access}.allowSession`),
      };
    case 'shell.elevated': {
      const { commandPrefix } = notice;
      const reason = shortened(notice.reason, longestReason);
      return {
        title: t('approval.shell.title'),
        summary: t('approval.shell.summary', { reason, permissions: shellPermissions(notice, t) }),
        ...(commandPrefix && { sessionGrantLabel: t('approval.shell.allowSession', { prefix: commandPrefix }) }),
      };
    }
    case 'skillScript.prepare': {
      const runtime = notice.language === 'javascript' ? 'node' : 'python';
      return {
        title: t('approval.skillScript.prepare.title', { skill: notice.skillName }),
        summary: t('approval.skillScript.prepare.summary', {
          runtime: t(`approval.skillScript.runtime.${runtime}`),
          digest: notice.dependencyDigest,
        }),
      };
    }
    case 'skillScript.access':
      return {
        title: t('approval.skillScript.access.title', { skill: notice.skillName }),
        summary: t('approval.skillScript.access.summary', { permissions: scriptPermissions(notice, t) }),
      };
    case 'memory':
      return {
        title: t(`approval.memory.${notice.about}.title`),
        summary: t(`approval.memory.${notice.about}.summary`),
        sessionGrantLabel: t('approval.memory.allowSession'),
      };
    case 'assetCatalog.collect':
      return {
        title: notice.name
          ? t('approval.assetCatalog.collect.named', { name: notice.name })
          : t('approval.assetCatalog.collect.title'),
        summary: t('approval.assetCatalog.collect.summary'),
        sessionGrantLabel: t('approval.assetCatalog.collect.allowSession'),
      };
  }
}

const priceText = ({ lastPoints }: { lastPoints?: number }, t: Translate): string | undefined =>
  lastPoints === undefined ? undefined : t('approval.lastPoints', { count: lastPoints });

type Notice<Kind extends ApprovalNotice['kind']> = Extract<ApprovalNotice, { kind: Kind }>;

function browserAction(notice: Notice<'browser.interaction'>, t: Translate): string {
  const { action, target = t('approval.browser.target'), key = t('approval.browser.key') } = notice;
  const roleKey = `approval.browser.role.${notice.role}`;
  const role = Object.hasOwn(approvalMessages, roleKey) ? t(roleKey as MessageKey) : '';
  if (action !== 'press') return t(`approval.browser.action.${action}`, { role, target });
  return t(notice.target ? 'approval.browser.action.pressOn' : 'approval.browser.action.press', { role, target, key });
}

function browserGrant({ sessionGrant, origin }: Notice<'browser.interaction'>, t: Translate): string | undefined {
  if (!sessionGrant) return undefined;
  const grants = {
    formInput: 'approval.browser.allowFormInput',
    linkNavigation: 'approval.browser.allowLinkNavigation',
    keyboardInput: 'approval.browser.allowKeyboardInput',
  } as const;
  return t(grants[sessionGrant], { origin });
}

function shellPermissions(notice: Notice<'shell.elevated'>, t: Translate): string {
  const { localNetwork, readPaths, writePaths, automationBundleIds } = notice;
  const permissions = [
    localNetwork && t('approval.shell.permission.localNetwork'),
    readPaths.length && t('approval.shell.permission.read', { paths: readPaths.join(', ') }),
    writePaths.length && t('approval.shell.permission.write', { paths: writePaths.join(', ') }),
    automationBundleIds.length && t('approval.shell.permission.automation', { apps: automationBundleIds.join(', ') }),
  ];
  return permissions.filter(Boolean).join(t('approval.listSeparator'));
}

function scriptPermissions({ localNetwork, filesystem }: Notice<'skillScript.access'>, t: Translate): string {
  const directories = filesystem.map(({ access, directory }) =>
    t(`approval.skillScript.access.directory.${access === 'read_write' ? 'write' : 'read'}`, { path: directory }),
  );
  const network = localNetwork ? [t('approval.skillScript.access.localNetwork')] : [];
  return [...network, ...directories].join(t('approval.listSeparator'));
}
