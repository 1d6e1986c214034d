/*
 * Decides in each frame which labels are shown, by going from the most important one down and
 * giving each its rectangle if that is still free. Candidates are collected first; resolving then
 * brings the ranking up to date and fills a grid, where a label is compared only with those in the
 * cells it touches. Flags on the elements keep the ranking and the newcomers apart.
 */
#include "vectorengine/scene/VEDeclutter.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

std::atomic<uint64_t> nextSerial = 0;

constexpr float cellSide = 32;
constexpr int32_t mostCellsInARow = 512;

/// What lies outside of the grid counts to the cells at its rim.
int32_t cellAt(float pixels, int32_t cellCount) {
    const float cell = pixels / cellSide;
    // NaN and negative places go to cell 0. The upper limit comes before the cast, as a large
    // float wouldn't fit the integer. 100 pixels is cell 3.
    return cell > 0 ? static_cast<int32_t>(std::min(cell, static_cast<float>(cellCount - 1))) : 0;
}

}  // namespace

VEDeclutterElement::VEDeclutterElement(float width, float height, int32_t importance, BaseString* label)
    : rect{NAN, NAN, width, height}, priority(importance), text(orEmpty(label)), serial_(nextSerial++) {}

void VEDeclutterElement::setLeaving(bool isLeaving) {
    if (isLeaving == isLeaving_) return;
    isLeaving_ = isLeaving;
    // The ranking depends on this state, so the element must be sorted in anew. Call this before
    // the frame's addCandidate, which takes only unranked elements as newcomers.
    isRanked_ = false;
}

void VEDeclutterElement::advanceAlpha(float step) {
    // The clamp below must not let alpha fall under 0, which would mean a first frame again.
    if (alpha < 0)
        alpha = hidden ? 0 : 1;
    else
        alpha = std::clamp(alpha + (hidden ? -step : step), 0.0f, 1.0f);
}

void VEDeclutter::addCandidate(VEDeclutterElement* element) {
    if (!element->isRanked_ && !element->isCandidate_) newcomers_.emplace_back(element);
    element->isCandidate_ = true;
}

void VEDeclutter::resolve(float viewportWidth, float viewportHeight) {
    updateRanking();
    if (ranking_.empty()) return;
    takenRoom_.reset(viewportWidth, viewportHeight);
    for (VEDeclutterElement* element : ranking_) {
        element->hidden = !takenRoom_.take(element->rect);
        element->isCandidate_ = false;
        element->isRanked_ = true;
    }
}

bool VEDeclutter::comesBefore(const Retained<VEDeclutterElement>& a, const Retained<VEDeclutterElement>& b) {
    if (a->priority != b->priority) return a->priority > b->priority;
    if (a->rect.width != b->rect.width) return a->rect.width < b->rect.width;
    if (const int order = a->text->view().compare(b->text->view())) return order < 0;
    // Serials differ, so in the end no two elements tie and the order is always definite.
    if (a->isLeaving_ != b->isLeaving_) return b->isLeaving_;
    return a->serial_ < b->serial_;
}

void VEDeclutter::updateRanking() {
    // Has to precede the merge, which needs a sorted list: an element whose state changed would
    // otherwise stand in it twice.
    std::erase_if(ranking_, [](VEDeclutterElement* element) {
        element->isRanked_ &= element->isCandidate_;
        return !element->isRanked_;
    });
    if (newcomers_.empty()) return;

    std::sort(newcomers_.begin(), newcomers_.end(), comesBefore);
    auto ranked = ranking_.begin();
    // Both lists are sorted, so each search starts where the last one ended: 9, 5, 1 and the
    // newcomers 7, 3 become 9, 7, 5, 3, 1.
    for (Retained<VEDeclutterElement>& newcomer : newcomers_) {
        const auto place = std::lower_bound(ranked, ranking_.end(), newcomer, comesBefore);
        std::move(ranked, place, std::back_inserter(merged_));
        merged_.push_back(std::move(newcomer));
        ranked = place;
    }
    std::move(ranked, ranking_.end(), std::back_inserter(merged_));
    ranking_.swap(merged_);
    merged_.clear();
    newcomers_.clear();
}

void VEDeclutter::TakenRoom::reset(float width, float height) {
    columns_ = cellAt(width, mostCellsInARow) + 1;
    rows_ = cellAt(height, mostCellsInARow) + 1;
    firstOfCell_.assign(static_cast<std::size_t>(columns_ * rows_), none);
    entries_.clear();
}

bool VEDeclutter::TakenRoom::take(const VERect& rect) {
    const int32_t left = cellAt(rect.x, columns_), right = cellAt(rect.x + rect.width, columns_);
    const int32_t bottom = cellAt(rect.y, rows_), top = cellAt(rect.y + rect.height, rows_);
    // All cells are checked before any is entered, so a refused label takes no room.
    for (int32_t row = bottom; row <= top; ++row)
        for (int32_t column = left; column <= right; ++column)
            for (int32_t i = firstOfCell_[row * columns_ + column]; i != none; i = entries_[i].next)
                if (overlap(rect, entries_[i].rect)) return false;

    for (int32_t row = bottom; row <= top; ++row) {
        for (int32_t column = left; column <= right; ++column) {
            int32_t& first = firstOfCell_[row * columns_ + column];
            // The new entry heads its cell's linked list. Indices stay valid when the vector
            // grows; pointers wouldn't.
            entries_.push_back({rect, first});
            first = static_cast<int32_t>(entries_.size()) - 1;
        }
    }
    return true;
}
