/*
 * Enters each component in its host's list as it is made and lets it share the host's scene.
 */
#include "vectorengine/scene/VectorEngineComponent.h"

#include "vectorengine/scene/VEScene.h"

VectorEngineComponent::Host::Host()
    : scene(makeRetained<VEScene>()), components(makeRetained<BaseTypedArray<VectorEngineComponent>>()) {}

// Defined here because the header only declares VEScene.
VectorEngineComponent::Host::~Host() = default;

VectorEngineComponent::VectorEngineComponent(Host* host) : scene(host->scene) { host->components->addObject(this); }

VectorEngineComponent::~VectorEngineComponent() = default;
