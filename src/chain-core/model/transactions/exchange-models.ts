/*
 * Defines the records of exchange offers and of their acceptances, from one asset for another up
 * to lists of items. Fields that recur are spread in from constants, while the numbers of the rest
 * depend on the model. Most offers can be read through two getters, one for each side, which
 * regroup the flat fields or give the JSON of the nested sides. An acceptance of a single exchange
 * nests the offer, so what it doesn't state itself is read from there.
 */
import { cacheGetter } from '#toolkit/members';
import { hex, list, message, optional, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';
import { parentAssetType } from './asset-models';
import { cipherPublicKeys, ciphertextSignature, RateModel, taxInformation } from './shared-models';

// Offers to exchange, and their acceptances, which contain a copy of the offer, or only the exchanged items if the
// offer has several. The "to" side is what the sender of the offer gives, the "be" side what the sender wants.

const acceptance = {
  transactionSignatureBuffer: hex(1, 'transactionSignature'),
};

/**
 * Takes the numbers 2 to 5, so the offers that spread it number their other fields from 6 on.
 */
const chains = {
  toExchangeSource: text(2),
  beExchangeSource: text(3),
  toExchangeChainName: text(4),
  beExchangeChainName: text(5),
};

export class ToExchangeAssetModel extends defineModel('ToExchangeAssetModel', {
  ...cipherPublicKeys,
  ...chains,
  toExchangeAsset: text(6),
  beExchangeAsset: text(7),
  toExchangeNumber: text(8),
  exchangeRate: message(9, RateModel),
}) {
  @cacheGetter
  get to() {
    return {
      magic: this.toExchangeSource,
      chainName: this.toExchangeChainName,
      assetType: this.toExchangeAsset,
      amount: this.toExchangeNumber,
    };
  }

  @cacheGetter
  get be() {
    // Has no amount, because the offer states only a rate. The acceptance adds the amount to its
    // own copy of this side.
    return {
      magic: this.beExchangeSource,
      chainName: this.beExchangeChainName,
      assetType: this.beExchangeAsset,
    };
  }
}

export class BeExchangeAssetModel extends defineModel('BeExchangeAssetModel', {
  ...acceptance,
  toExchangeNumber: text(3),
  beExchangeNumber: text(4),
  exchangeAsset: message(5, ToExchangeAssetModel),
  ...ciphertextSignature(2),
}) {
  get exchangeRate(): RateModel {
    // The acceptance has no rate field of its own, so the two can't disagree.
    return this.exchangeAsset.exchangeRate;
  }

  @cacheGetter
  get to() {
    // The amount must come after the spread to replace the offered one: if 100 are offered and 30
    // accepted, this gives 30. The offer's own object isn't changed.
    return { ...this.exchangeAsset.to, amount: this.toExchangeNumber };
  }

  get be() {
    return { ...this.exchangeAsset.be, amount: this.beExchangeNumber };
  }
}

export enum EXCHANGE_DIRECTION {
  /** The special item is offered for an amount of an asset. */
  ITEM_FOR_ASSET = 0,
  ASSET_FOR_ITEM = 1,
}

/**
 * The kinds of special items have their own numbers, which differ from PARENT_ASSET_TYPE: a DApp
 * id is 0 here but 1 there, and an entity 2 instead of 3. One can't be passed for the other.
 */
export class ToExchangeSpecialAssetModel extends defineModel('ToExchangeSpecialAssetModel', {
  ...cipherPublicKeys,
  ...chains,
  toExchangeAsset: text(6),
  beExchangeAsset: text(7),
  exchangeNumber: text(8),
  /** The kind of the special item: 0 for a DApp id, 1 for a location name, 2 for an entity. */
  exchangeAssetType: uint32(9),
  exchangeDirection: uint32(10),
}) {
  /** Only the side with the asset has an amount. */
  @cacheGetter
  get to() {
    // The one number in the record belongs to the side with the asset. In direction 1 the sender
    // gives the asset, so the amount is here and the other side's is undefined.
    return {
      magic: this.toExchangeSource,
      chainName: this.toExchangeChainName,
      toExchangeAsset: this.toExchangeAsset,
      amount: this.exchangeDirection === EXCHANGE_DIRECTION.ASSET_FOR_ITEM ? this.exchangeNumber : undefined,
    };
  }

  get be() {
    // The reverse of the other side: the amount is here in direction 0. An unknown direction
    // leaves both amounts undefined.
    return {
      magic: this.beExchangeSource,
      chainName: this.beExchangeChainName,
      assetType: this.beExchangeAsset,
      amount: this.exchangeDirection === EXCHANGE_DIRECTION.ITEM_FOR_ASSET ? this.exchangeNumber : undefined,
    };
  }
}

/**
 * Adds no amounts, unlike the acceptance of a plain asset exchange; they are found only in the
 * nested offer.
 */
export class BeExchangeSpecialAssetModel extends defineModel('BeExchangeSpecialAssetModel', {
  ...acceptance,
  exchangeSpecialAsset: message(3, ToExchangeSpecialAssetModel),
  ...ciphertextSignature(2),
}) {}

// Exchanges of any item for any other

export class AssetExchangeWeightRatioModel extends defineModel('AssetExchangeWeightRatioModel', {
  toExchangeAssetWeight: text(1),
  beExchangeAssetWeight: text(2),
}) {}

/**
 * The field numbers don't follow the order of the list: the asset types have 8 and 9, their kinds
 * 6 and 7. Choose the number of a new field by the numbers in use, not by its place.
 */
export class ToExchangeAnyModel extends defineModel('ToExchangeAnyModel', {
  ...cipherPublicKeys,
  ...chains,
  toExchangeAssetType: text(8),
  beExchangeAssetType: text(9),
  toExchangeParentAssetType: parentAssetType(6),
  beExchangeParentAssetType: parentAssetType(7),
  toExchangeAssetPrealnum: text(10),
  beExchangeAssetPrealnum: optional(text(11)),
  assetExchangeWeightRatio: optional(message(12, AssetExchangeWeightRatioModel)),
  ...taxInformation(13),
}) {
  @cacheGetter
  get to() {
    return {
      magic: this.toExchangeSource,
      chainName: this.toExchangeChainName,
      toExchangeAssetType: this.toExchangeAssetType,
      toExchangeParentAssetType: this.toExchangeParentAssetType,
      toExchangeAssetPrealnum: this.toExchangeAssetPrealnum,
    };
  }

  get be() {
    // The wanted amount is optional in the record, and a missing or empty one is read as '1'. The
    // text '0' isn't empty and stays '0'.
    return {
      magic: this.beExchangeSource,
      chainName: this.beExchangeChainName,
      beExchangeAssetType: this.beExchangeAssetType,
      beExchangeParentAssetType: this.beExchangeParentAssetType,
      beExchangeAssetPrealnum: this.beExchangeAssetPrealnum || '1',
    };
  }
}

/**
 * The tax information starts at 14 here but at 13 in the offer, so the two can't share one
 * constant.
 */
export class BeExchangeAnyModel extends defineModel('BeExchangeAnyModel', {
  ...acceptance,
  toExchangeAssetPrealnum: text(3),
  beExchangeAssetPrealnum: text(4),
  exchangeAny: message(5, ToExchangeAnyModel),
  ...ciphertextSignature(2),
  ...taxInformation(14),
}) {}

// The sides of exchanges of several items: V1 for one wanted item, V2 for several, which are only exchanged as a whole

const toSide = {
  toExchangeSource: text(1),
  toExchangeChainName: text(2),
  toExchangeParentAssetType: parentAssetType(3),
  toExchangeAssetType: text(4),
  toExchangeAssetPrealnum: text(5),
};

/**
 * The amount is left to the models, because it is optional in V1 and required in V2.
 */
const beSide = {
  beExchangeSource: text(1),
  beExchangeChainName: text(2),
  beExchangeParentAssetType: parentAssetType(3),
  beExchangeAssetType: text(4),
};

/**
 * The weight ratio takes number 6 and moves the tax information to 7. V2 has no ratio, so there
 * the tax information has 6.
 */
export class ToExchangeAssetV1Model extends defineModel('ToExchangeAssetV1Model', {
  ...toSide,
  assetExchangeWeightRatio: optional(message(6, AssetExchangeWeightRatioModel)),
  ...taxInformation(7),
}) {}

export class BeExchangeAssetV1Model extends defineModel('BeExchangeAssetV1Model', {
  ...beSide,
  beExchangeAssetPrealnum: optional(text(5)),
  ...taxInformation(8),
}) {}

export class ToExchangeAssetV2Model extends defineModel('ToExchangeAssetV2Model', {
  ...toSide,
  ...taxInformation(6),
}) {}

export class BeExchangeAssetV2Model extends defineModel('BeExchangeAssetV2Model', {
  ...beSide,
  beExchangeAssetPrealnum: text(5),
  ...taxInformation(7),
}) {}

export class ToExchangeAnyMultiModel extends defineModel('ToExchangeAnyMultiModel', {
  ...cipherPublicKeys,
  toExchangeAssets: list(message(2, ToExchangeAssetV1Model)),
  beExchangeAsset: message(3, BeExchangeAssetV1Model),
}) {
  @cacheGetter
  get to() {
    // Gives a list even for a single item, where the offers above give one object. The sides are
    // passed on as their own JSON and not regrouped by this getter.
    return this.toExchangeAssets.map((side) => side.toJSON());
  }

  get be() {
    // Adds no default, unlike the offer of one item for another, so callers must expect that the
    // optional amount is missing.
    return this.beExchangeAsset.toJSON();
  }
}

/**
 * Refers to the offer only by its signature and lists the exchanged items itself, so there is no
 * nested offer to read anything else from.
 */
export class BeExchangeAnyMultiModel extends defineModel('BeExchangeAnyMultiModel', {
  ...acceptance,
  toExchangeAssets: list(message(3, ToExchangeAssetV1Model)),
  beExchangeAsset: message(4, BeExchangeAssetV1Model),
  ...ciphertextSignature(2),
}) {}

export class ToExchangeAnyMultiAllModel extends defineModel('ToExchangeAnyMultiAllModel', {
  ...cipherPublicKeys,
  toExchangeAssets: list(message(2, ToExchangeAssetV2Model)),
  beExchangeAssets: list(message(3, BeExchangeAssetV2Model)),
}) {
  @cacheGetter
  get to() {
    return this.toExchangeAssets.map((side) => side.toJSON());
  }

  get be() {
    // Both sides are lists in this offer, so code that handles the V1 offer, with its single
    // wanted item, can't read this one unchanged.
    return this.beExchangeAssets.map((side) => side.toJSON());
  }
}

export class BeExchangeAnyMultiAllModel extends defineModel('BeExchangeAnyMultiAllModel', {
  ...acceptance,
  toExchangeAssets: list(message(3, ToExchangeAssetV2Model)),
  beExchangeAssets: list(message(4, BeExchangeAssetV2Model)),
  ...ciphertextSignature(2),
}) {}
